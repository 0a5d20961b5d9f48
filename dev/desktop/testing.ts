import path from 'node:path';
import { test as plain } from 'vitest';
import type { Settings } from '../../app/shared/settings';
import { createService, type ServiceOptions } from '../service/service';
import { createDesktop, type DesktopOptions } from './desktop';

/**
 * End-to-end tests get what they name: one desktop a file; for each test a small service of its own and the program, not
 * started yet, with a fresh data folder. A test that fails leaves logs and a picture of the screen in `.cache/e2e`.
 */
export const test = plain
  .extend('desktopOptions', { scope: 'file' }, {} as DesktopOptions)
  .extend('desktop', { scope: 'file' }, async ({ desktopOptions }, { onCleanup }) => {
    const desktop = await createDesktop(desktopOptions);
    onCleanup(desktop.end);
    return desktop;
  })
  .extend('serviceOptions', {} as ServiceOptions)
  .extend('service', async ({ serviceOptions }, { onCleanup }) => {
    const service = await createService({ port: 0, ...serviceOptions });
    onCleanup(service.close);
    return service;
  })
  .extend('settings', {} as Partial<Settings>)
  .extend('murvo', async ({ desktop, service, settings, task }, { onCleanup }) => {
    const murvo = desktop.createMurvo({ settings: { apiBaseUrl: service.url, ...settings } });
    onCleanup(async () => {
      if (task.result?.state === 'fail') {
        desktop.keepTraces(path.join('.cache/e2e', task.name.replaceAll(/[^\p{L}\p{N}]+/gu, '-')));
      }
      await murvo.end();
    });
    return murvo;
  });
