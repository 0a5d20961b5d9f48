import type { Dispatcher } from 'undici';
import type { Logger } from '../core/logger';
import type { SchemeRequest, SchemeResponse, Schemes } from '../shell/contract';
import { headerText, joinUrl, pathSegment } from './api-request';
import { request } from './http-client';

/** Exactly what the service takes, so that the file dialog offers nothing that the upload would refuse. */
const ATTACHMENT_MIMES = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['heic', 'image/heic'],
  ['heif', 'image/heif'],
  ['mp4', 'video/mp4'],
  ['mov', 'video/quicktime'],
  ['webm', 'video/webm'],
]);

const extensionsOf = (kind: string) =>
  [...ATTACHMENT_MIMES].filter(([, mime]) => mime.startsWith(kind)).map(([extension]) => extension);

export const ATTACHMENT_IMAGE_EXT: readonly string[] = extensionsOf('image/');
export const ATTACHMENT_VIDEO_EXT: readonly string[] = extensionsOf('video/');

export function attachmentMime(fileName: string | undefined): string | undefined {
  const dot = fileName?.lastIndexOf('.') ?? -1;
  return dot > 0 ? ATTACHMENT_MIMES.get(fileName?.slice(dot + 1).toLowerCase() ?? '') : undefined;
}

export interface AttachmentPorts {
  logger: Pick<Logger, 'warn'>;
  pool: Dispatcher;
  session: {
    token(): string | null;
    keepRenewed(renewed: string | undefined, sentToken: string): void;
  };
  deviceIdentity: { current(): string | undefined };
  settings(): { readonly apiBaseUrl: string };
}

const RENEWED_TOKEN = 'x-murvo-session';

const nothing = (status: number): SchemeResponse => ({ status, body: null });

/**
 * Gives the support chat's pictures and clips to the page, which never holds the token. The service's answer is passed
 * on as a stream: a clip may be 100 MiB, and a seek in it must cost one partial request.
 */
export function createAttachments({ logger, pool, session, deviceIdentity, settings }: AttachmentPorts) {
  async function fetchAttachment(asked: SchemeRequest, token: string): Promise<SchemeResponse> {
    const attachment = decodeURIComponent(new URL(asked.url).pathname.replace(/^\/+/, ''));
    if (!attachment) return nothing(404);
    const answer = await request(joinUrl(settings().apiBaseUrl, `/v1/support/attachments/${pathSegment(attachment)}`), {
      dispatcher: pool,
      signal: asked.signal,
      headers: {
        Authorization: `Bearer ${token}`,
        'X-Murvo-Device': deviceIdentity.current() ?? '',
        ...(asked.headers.range && { Range: asked.headers.range }),
      },
    });
    // The page may read these headers, so the renewed token must not be among them.
    const { [RENEWED_TOKEN]: _renewed, ...headers } = answer.headers;
    if (answer.statusCode >= 200 && answer.statusCode <= 299) {
      session.keepRenewed(headerText(answer.headers, RENEWED_TOKEN), token);
    }
    const flat = Object.entries(headers).map(([name, value]) => [name, String(value ?? '')]);
    return { status: answer.statusCode, headers: Object.fromEntries(flat), body: answer.body };
  }

  async function handle(asked: SchemeRequest): Promise<SchemeResponse> {
    const token = session.token();
    if (!token) return nothing(404);
    try {
      return await fetchAttachment(asked, token);
    } catch (failure) {
      // A page that no longer wants the answer is no fault.
      if (!asked.signal.aborted) {
        logger.warn(`attachment fetch failed: ${(failure instanceof Error && failure.stack) || failure}`);
      }
      return nothing(502);
    }
  }

  return {
    handle,
    install(schemes: Pick<Schemes, 'handle' | 'isHandled'>) {
      schemes.handle('murvo-att', handle);
      if (!schemes.isHandled('murvo-att')) {
        logger.warn('attachment scheme not handled; support attachments will not show');
      }
    },
  };
}
