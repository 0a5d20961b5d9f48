import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { ApiClient } from '../service/api-client';
import { ATTACHMENT_IMAGE_EXT, ATTACHMENT_VIDEO_EXT, attachmentMime } from '../service/attachments';
import type { RequestHandlers } from '../shared/channels';
import type { Settings } from '../shared/settings';
import type { Dialogs, ShellWindow } from '../shell/contract';
import type { AccountRequest } from './account-request';
import { text } from './clean';

export interface AttachmentPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  session: { token(): string | null };
  accountRequest: AccountRequest;
  apiClient: Pick<ApiClient, 'supportAttach'>;
  settings(): Pick<Settings, 'uiLanguage'>;
  dialogs: Pick<Dialogs, 'openFile'>;
  mainWindow: { window(): ShellWindow | null };
}

const MEBIBYTE = 1024 * 1024;
const BAD_FILE = { ok: false, badFile: true } as const;

const isVideo = (mime: string) => mime.startsWith('video/');

/** A photo or clip for the support chat: picked first and sent after, so that the window can show it on its way. */
export function attachmentHandlers(ports: AttachmentPorts): Pick<RequestHandlers, 'support-pick' | 'support-upload'> {
  const { logger } = ports;
  /** Held between the two. Its path never reaches the window. */
  let held: { file: string; name: string; mime: string } | null = null;

  const unreadable = (failure: unknown) => {
    logger.warn(`support attachment unreadable: ${reasonOf(failure)}`);
    return BAD_FILE;
  };

  return {
    'support-pick': async () => {
      if (!ports.session.token()) return { ok: false, status: 401 };
      const extensions = [...ATTACHMENT_IMAGE_EXT, ...ATTACHMENT_VIDEO_EXT];
      const filters = [{ name: 'Photo / video', extensions }];
      const language = ports.settings().uiLanguage;
      const file = await ports.dialogs.openFile(ports.mainWindow.window(), { filters, language });
      if (!file) return { ok: false, cancelled: true };
      const mime = attachmentMime(file);
      if (!mime) return BAD_FILE;

      let size: number;
      try {
        ({ size } = await stat(file));
      } catch (failure) {
        return unreadable(failure);
      }
      const cap = (isVideo(mime) ? 100 : 25) * MEBIBYTE;
      if (size === 0) return BAD_FILE;
      if (size > cap) {
        logger.warn(`support attachment too big: ${size} > ${cap}`);
        return { ok: false, tooBig: true, size, cap };
      }
      const name = path.basename(file);
      held = { file, name, mime };
      return { ok: true, name, mime, size, video: isVideo(mime) };
    },

    'support-upload': ({ caption }) =>
      ports.accountRequest<{ ok: true; body: object } | typeof BAD_FILE>(
        async (base, token) => {
          const picked = held;
          held = null;
          if (!picked) return BAD_FILE;
          let bytes: Uint8Array;
          try {
            bytes = await readFile(picked.file);
          } catch (failure) {
            return unreadable(failure);
          }
          const answer = await ports.apiClient.supportAttach(base, token, { ...picked, bytes, caption: text(caption) });
          logger.info(`support attachment sent: ${picked.name} (${bytes.length} bytes)`);
          return { ok: true, body: answer ?? {} };
        },
        { failed: 'support attachment failed' },
      ),
  };
}
