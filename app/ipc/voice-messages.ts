/*
 * Turns texts into sound files and hands these on to the clipboard, the folder view or a drag. A
 * request to read a text first looks in `voiced` for a clip made under the same key; otherwise it
 * asks the service and stores the bytes through `voiceClips`. A path that comes back from the page
 * is used only after `clips.find` has confirmed it. What is thrown during the work becomes a
 * warning in the log and, for requests, a reply with `ok: false`. `forgetClips` and `voiceChosen`
 * decide which earlier clips may still be reused.
 */
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { ClipboardCarrier } from '../insertion/clipboard';
import { messageFromBody, TIMED_OUT } from '../service/answers';
import type { FetchSound } from '../service/sound-request';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { VoiceClip } from '../shared/voice';
import type { Clipboard, Desktop, Picture, ShellWindow } from '../shell/contract';
import { pathId, text, trimmed } from './clean';
import type { VoiceClips } from './voice-clips';

export interface VoiceMessagePorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  fetchSound: FetchSound;
  session: { token(): string | null; email(): string | null };
  settings(): { readonly apiBaseUrl: string; readonly defaultOutputLanguage: string };
  accountCanAct(): boolean;
  voiceClips: VoiceClips;
  clipboard: Pick<ClipboardCarrier, 'leave'>;
  writeClipboard: Clipboard['write'];
  reveal: Desktop['reveal'];
  mainWindow: { window(): ShellWindow | null };
  appIconImage(size: number): Picture;
}

type MessageChannels = 'voice-say' | 'voice-audio' | 'voice-copy' | 'voice-save';

const SAY_MS = 90_000;
const FETCH_MS = 60_000;
const DRAG_PICTURE = 24;

/** Texts read aloud, as files to hand on. The window only hears their paths. */
export function createVoiceMessages(ports: VoiceMessagePorts) {
  const { logger, voiceClips: clips, session, settings } = ports;
  /** Clips of this run. Another map takes its place when none of them may be used again. */
  let voiced = new Map<string, string>();
  /** Grows when the person chooses another voice: it reads what names none. */
  let choices = 0;

  async function say(json: object): Promise<VoiceClip> {
    const started = Date.now();
    const answer = await ports.fetchSound(SAY_MS, '/v1/voice/say', json);
    const took = `${Date.now() - started}ms`;
    // A success such as 204 can come without bytes. Caught here, it neither leaves an empty file
    // in the folder nor gets remembered as a finished clip.
    if (answer.ok && answer.bytes.length === 0) {
      logger.warn(`voice say ${answer.status} in ${took}: no sound`);
      return { ok: false };
    }
    if (answer.ok) {
      const file = await clips.add(answer.bytes);
      logger.info(`voice say ok in ${took}, ${answer.bytes.length} bytes`);
      return { ok: true, file };
    }
    const detail = explanationIn(answer.bytes);
    logger.warn(`voice say ${answer.status} in ${took}: ${detail}`);
    // Without words from the service the status stands in: a 502 with an HTML page gives the
    // message "502".
    return { ok: false, status: answer.status, message: detail || String(answer.status) };
  }

  // The file is not entered in `voiced`, so asking twice for one id fetches twice and writes two
  // files.
  async function fetchReadyMade(id: string): Promise<VoiceClip> {
    const answer = await ports.fetchSound(FETCH_MS, `/v1/voice/audio/${encodeURIComponent(id)}`);
    // 404: it has not been voiced yet.
    if (!answer.ok) return { ok: false, status: answer.status };
    if (answer.bytes.length === 0) return { ok: false };
    const file = await clips.add(answer.bytes);
    logger.info(`voice fetched ready-made: ${answer.bytes.length} bytes`);
    return { ok: true, file };
  }

  // `limit` only words the log, 90_000 becoming "timeout 90s"; it stops nothing. Callers must pass
  // the same limit that they gave to `fetchSound`.
  async function attempt(what: string, work: () => Promise<VoiceClip>, limit = 0): Promise<VoiceClip> {
    try {
      return await work();
    } catch (failure) {
      const message = reasonOf(failure);
      logger.warn(`${what} failed${message === TIMED_OUT ? ` (timeout ${limit / 1000}s)` : ''}: ${message}`);
      return { ok: false, message };
    }
  }

  /** Only with clips of ours that are still there. */
  async function handOn(what: string, asked: unknown, work: (file: string) => Promise<unknown>): Promise<VoiceClip> {
    // Checked before `attempt`, so a path that is not ours is refused without a line in the log.
    const file = await clips.find(text(asked));
    if (!file) return { ok: false };
    return attempt(what, async () => {
      await work(file);
      return { ok: true, file };
    });
  }

  const requests: Pick<RequestHandlers, MessageChannels> = {
    'voice-say': async (asked) => {
      const words = trimmed(asked.text);
      if (!ports.accountCanAct()) return { ok: false, message: 'not signed in' };
      if (!words) return { ok: false, message: 'empty' };
      const [historyId, voice] = [text(asked.historyId), text(asked.voice)];
      const language = text(asked.language) || settings().defaultOutputLanguage;
      // `choices` counts only when no voice is named: after another voice is chosen, a clip made
      // for "m2" is still found, while one made without a voice is voiced again. The email keeps
      // accounts apart, and the separator keeps neighbouring parts from running together.
      const key = [session.email(), historyId, voice, voice ? '' : choices, language, words].join('\0');
      // Held for the whole request. When `forgetClips` runs while the service is still answering,
      // the late clip lands in the discarded map and no later request finds it.
      const known = voiced;
      // An unknown key and a file deleted meanwhile both end in null, and the text is voiced anew.
      const file = await clips.find(known.get(key) ?? '');
      if (file) return { ok: true, file, cached: true };
      const order = {
        text: words,
        language: language || null,
        ...(voice && { voice }),
        ...(historyId && { history_id: historyId }),
      };
      const reply = await attempt('voice say', () => say(order), SAY_MS);
      if (reply.ok) known.set(key, reply.file);
      return reply;
    },
    'voice-audio': async ({ historyId }) => {
      const id = pathId(historyId);
      if (!session.token() || !id) return { ok: false };
      return attempt('voice fetch', () => fetchReadyMade(id), FETCH_MS);
    },

    'voice-copy': ({ file: asked }) =>
      handOn('voice copy', asked, async (file) => {
        // Chats paste the file, everything else its path.
        const formats = { 'text/uri-list': `file://${file}\r\n` };
        await ports.clipboard.leave(file, (path) => ports.writeClipboard({ text: path, formats }));
        logger.info(`voice file put on clipboard: ${file}`);
      }),
    'voice-save': ({ file: asked }) =>
      handOn('voice save', asked, async (file) => {
        await ports.clipboard.leave(file);
        // The clipboard is filled first, so it already has the path when no program can show the
        // folder. The throw lets `attempt` log that and turn it into a failed reply.
        if (!(await ports.reveal(file))) throw new Error('no program shows folders');
        logger.info(`voice revealed: ${file}`);
      }),
  };

  const oneWays: Pick<OneWayHandlers, 'drag-file'> = {
    'drag-file': async (asked) => {
      try {
        const file = await clips.find(text(asked));
        // Without a picture no drag begins on Linux.
        if (file) ports.mainWindow.window()?.startFileDrag(file, ports.appIconImage(DRAG_PICTURE));
      } catch (failure) {
        logger.warn(`drag failed: ${reasonOf(failure)}`);
      }
    },
  };

  return {
    requests,
    oneWays,
    forgetClips(): void {
      // Emptying the old map would not do: a request still running holds it and would put its clip
      // into the map in use.
      voiced = new Map();
    },
    voiceChosen(): void {
      choices += 1;
    },
  };
}

/** The service's own words. A proxy's page has none that would help anybody. */
function explanationIn(answer: Uint8Array): string {
  try {
    return messageFromBody(JSON.parse(new TextDecoder().decode(answer)), '');
  } catch {
    return '';
  }
}
