import type { StateSnapshot } from '../account';
import type { RecordingStart } from '../dictation';
import type { EnvironmentReport } from '../environment';
import { push } from './define';

interface Fields {
  readonly [field: string]: unknown;
}

const whole = <Payload>(payload: Payload): [Payload] => [payload];
const nothing = (_payload: unknown): [] => [];

/** What the main process tells the main window, and what the callbacks get of it. */
export const mainPushes = {
  onState: push('state', whole<StateSnapshot>),
  onError: push('error', whole<{ message: string }>),
  onEnvironment: push('environment', whole<EnvironmentReport>),
  onGrantStatus: push('grant-status', whole<{ granted: boolean; needsRestart: boolean }>),
  onHotkeyCaptured: push('hotkey-captured', whole<string>),
  onUpdateAvailable: push('update-available', whole<{ version: string; canInstall: boolean }>),
  onOpenTab: push('open-tab', whole<{ tab: string }>),
  onWindowOnScreen: push('window-onscreen', (payload: unknown): [boolean] => [payload === true]),
  onMaximised: push('window-maximised', whole<boolean>),
  onFullScreen: push('window-fullscreen', whole<boolean>),
  onRecStart: push('rec-start', (payload: RecordingStart | null | undefined): [RecordingStart | null] => [
    payload ?? null,
  ]),
  onRecStop: push('rec-stop', nothing),
  onRecAbort: push('rec-abort', nothing),
  onRecRescue: push('rec-rescue', nothing),
  onPasteError: push('paste-error', whole<{ message: string }>),
  onRecovered: push('recovered', whole<{ count: number }>),
  onAgentState: push('agent-state', (payload: Fields | null | undefined): [Fields | null] => [payload || null]),
  onAgentInsert: push('agent-insert', (payload: { text?: string } | undefined): [{ text?: string }] => [payload ?? {}]),
  onAgentSpeak: push('agent-speak', (payload: Fields | undefined): [Fields] => [payload ?? {}]),
  onAgentSpeakStop: push('agent-speak-stop', nothing),
  onLocalEar: push('local-ear', whole<Fields>),
  onCallsState: push('calls-state', whole<Fields>),
  onCallsLine: push('calls-line', whole<Fields>),
  onCallsTrans: push('calls-trans', whole<Fields>),
  onCallsFix: push('calls-fix', whole<Fields>),
  onCallsMark: push('calls-mark', whole<Fields>),
  onCallsLevel: push('calls-level', whole<number>),
  onCallsReply: push('calls-reply', whole<Fields>),
  onCallsSummary: push('calls-summary', whole<{ id: string; summary: unknown }>),
};
