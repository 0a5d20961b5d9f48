import { createService, type RunningService, type ServiceOptions } from '../service/service';
import { createDesktop, type Desktop, type DesktopOptions } from './desktop';
import type { Murvo } from './murvo';

export interface Stage {
  desktop: Desktop;
  service: RunningService;
  murvo: Murvo;
}

export interface StageOptions {
  desktop?: DesktopOptions;
  service?: ServiceOptions;
  /** Variables for the program. */
  environment?: Record<string, string>;
}

/** Does this with the program running and signed in, on a desktop and with a service of its own. */
export async function onStage(work: (stage: Stage) => Promise<void>, options: StageOptions = {}): Promise<void> {
  const desktop = await createDesktop(options.desktop);
  const service = await createService({ port: 0, ...options.service });
  try {
    const murvo = desktop.createMurvo({ settings: { apiBaseUrl: service.url, welcomed: true } });
    Object.assign(murvo.environment, options.environment);
    await murvo.start();
    await murvo.signUp();
    await work({ desktop, service, murvo });
    await murvo.quit();
  } finally {
    await service.close();
    await desktop.end();
  }
}
