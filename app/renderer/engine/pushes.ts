import type { StateSnapshot } from '../../shared/account';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { reasonOf } from '../kit/reason';
import type { Activity } from './activity';
import type { Environment } from './environment';
import type { Recorder } from './recorder/recorder';
import type { Samples } from './recorder/samples';

export interface PushPorts {
  api: MurvoBridge;
  page: {
    openTab(name: string): void;
    applyState(next: StateSnapshot): void;
    showNotice(text: string, isError?: boolean): void;
  };
  recorder: Pick<Recorder, 'startCapture' | 'stopCapture' | 'rescue'>;
  samples: Pick<Samples, 'setLocalEar'>;
  activity: Pick<Activity, 'setOnScreen'>;
  environment: Pick<Environment, 'setEnvironment' | 'setGrant'>;
  text(key: TextKey): string;
  syncMaximised(yes: boolean): void;
  syncFullScreen(yes: boolean): void;
  recovered(): void;
  /** A text that the window alone has. */
  showText(text: string): void;
}

/** What the main process tells the window, and who gets it. */
export function wireMainEvents({ api, page, recorder, text, ...ports }: PushPorts): void {
  const complain = (failure: { message?: string } | undefined, otherwise: TextKey) =>
    page.showNotice(reasonOf(failure, text(otherwise)), true);

  api.onLocalEar((status) => ports.samples.setLocalEar(status));
  api.onWindowOnScreen((onScreen) => ports.activity.setOnScreen(onScreen));
  api.onState((state) => page.applyState(state));
  api.onRecStart((sent) => recorder.startCapture(sent));
  api.onRecStop(() => recorder.stopCapture(true));
  api.onRecAbort(() => recorder.stopCapture(false));
  api.onRecRescue(() => recorder.rescue());
  api.onPasteError((error) => complain(error, 'pasteFailed'));
  api.onError((error) => complain(error, 'genericError'));
  api.onRecovered(({ count, text: unsaved }) => {
    if (unsaved) ports.showText(unsaved);
    if (count === 0) return;
    page.showNotice(text('recoveredDictation'));
    ports.recovered();
  });
  api.onOpenTab((open) => page.openTab(open?.tab ?? ''));
  api.onEnvironment((report) => ports.environment.setEnvironment(report));
  api.onGrantStatus((grant) => ports.environment.setGrant(grant));
  api.onUpdateAvailable((update) => {
    if (!update) return;
    const notice = update.canInstall ? text('updateReady') : text('updateAvailable');
    page.showNotice(notice.replace('%1$s', update.version ?? ''));
  });
  api.onMaximised((yes) => ports.syncMaximised(yes));
  api.onFullScreen((yes) => ports.syncFullScreen(yes));
}
