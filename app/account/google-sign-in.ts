import { createHash, randomBytes } from 'node:crypto';
import { createServer, type Server } from 'node:http';
import { quietly } from '../core/background';
import { reasonOf } from '../core/errors';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import { ApiError } from '../service/answers';
import type { ApiClient } from '../service/api-client';
import { apiErrorToIpc } from '../service/replies';
import type { SignInReply } from '../shared/account';
import { oauthResultPage } from './oauth-page';
import { redactEmail } from './session';
import type { SignIn } from './sign-in';

const GOOGLE_AUTH = 'https://accounts.google.com/o/oauth2/v2/auth';
const BROWSER_TIMEOUT_MS = 300_000;
const PAGE_DELIVERY_MS = 2000;

export interface GoogleSignInPorts {
  logger: Pick<Logger, 'info'>;
  texts: Pick<Texts, 't'>;
  /** Of the desktop client registered with Google; public. Empty: not set up. */
  clientId: string;
  openExternal(address: string): unknown;
  apiClient: Pick<ApiClient, 'googleDesktop'>;
  settings(): { readonly apiBaseUrl: string; readonly uiLanguage: string };
  applyLogin: SignIn['applyLogin'];
  refreshAccount(): Promise<void>;
}

export function pkcePair() {
  const verifier = randomBytes(48).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

/** The service asks what becomes of the dictations made here before the sign-in. */
export function mergeQuestion(failure: unknown): SignInReply | null {
  if (!(failure instanceof ApiError) || failure.status !== 409 || !isRecord(failure.body)) return null;
  const { detail } = failure.body;
  if (!isRecord(detail) || detail.error !== 'merge_required') return null;
  return {
    ok: false,
    mergeRequired: true,
    email: String(detail.email ?? ''),
    guest: Number(detail.guest_dictations) || 0,
    existing: Number(detail.existing_dictations) || 0,
  };
}

async function listen(server: Server): Promise<string> {
  await new Promise<void>((ready, fail) => {
    server.on('error', fail);
    server.listen(0, '127.0.0.1', ready);
  });
  const address = server.address();
  if (!address || typeof address === 'string') throw new Error('no port to listen on');
  return `http://127.0.0.1:${address.port}`;
}

/** The listener on this computer that Google sends the browser back to. */
async function openReturnAddress(language: string) {
  let settle: (outcome: { code: string } | { failure: string }) => void = () => {};
  const back = new Promise<{ code: string } | { failure: string }>((resolve) => {
    settle = resolve;
  });

  const server = createServer((request, response) => {
    const query = new URLSearchParams(request.url?.split('?')[1]);
    const code = query.get('code');
    const error = query.get('error');
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.end(oauthResultPage(Boolean(code) && !error, language));
    // Browsers and port scanners ask for more than the way back.
    if (code) settle({ code });
    else if (error) settle({ failure: error });
  });
  const redirectUri = await listen(server);
  const timer = setTimeout(() => settle({ failure: 'timeout' }), BROWSER_TIMEOUT_MS);

  return {
    redirectUri,
    async code(): Promise<string> {
      const outcome = await back;
      clearTimeout(timer);
      if ('failure' in outcome) throw new Error(outcome.failure);
      return outcome.code;
    },
    close() {
      clearTimeout(timer);
      server.close();
      // A browser holds connections open, but may still be reading the page.
      setTimeout(() => server.closeAllConnections(), PAGE_DELIVERY_MS).unref();
    },
  };
}

/** Signs in through the system's browser. The service, not this program, exchanges the code with Google. */
export function createGoogleSignIn(ports: GoogleSignInPorts) {
  const { logger, texts, settings } = ports;

  function authorizationAddress(redirectUri: string, challenge: string) {
    const query = new URLSearchParams({
      client_id: ports.clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: 'openid email profile',
      code_challenge: challenge,
      code_challenge_method: 'S256',
      prompt: 'select_account',
    });
    return `${GOOGLE_AUTH}?${query}`;
  }

  async function attempt(merge: string | undefined): Promise<void> {
    // Google would show an error page, and nobody would come back.
    if (!ports.clientId) throw new Error(texts.t('googleFailed'));
    const { verifier, challenge } = pkcePair();
    const returning = await openReturnAddress(settings().uiLanguage);
    try {
      const { redirectUri } = returning;
      quietly(() => ports.openExternal(authorizationAddress(redirectUri, challenge)));
      const code = await returning.code();
      const service = settings().apiBaseUrl;
      const answer = await ports.apiClient.googleDesktop(service, { code, verifier, redirectUri, merge });
      const email = isRecord(answer) && typeof answer.email === 'string' ? answer.email : '';
      ports.applyLogin(service, email, answer);
      logger.info(`google sign-in ok for ${redactEmail(email)}`);
      await ports.refreshAccount();
    } finally {
      returning.close();
    }
  }

  /** `merge` is the person's answer to the merge question: "merge" or "discard". */
  return async function doGoogleSignIn(merge?: string): Promise<SignInReply> {
    try {
      await attempt(merge);
      return { ok: true };
    } catch (failure) {
      const reason = reasonOf(failure);
      logger.info(`google sign-in failed: ${reason}`);
      if (reason === 'access_denied') return { ok: false, cancelled: true };
      return mergeQuestion(failure) ?? apiErrorToIpc(failure, texts.t);
    }
  };
}
