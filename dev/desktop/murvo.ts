import { existsSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Settings } from '../../app/shared/settings';
import type { Build } from './build';
import type { Input } from './input';
import { freePort, openPage, type Page } from './pages';
import { type ProcessRecord, processesWith } from './processes';
import type { Running, Session } from './session';
import { lastLines } from './session';
import { type Patience, until } from './until';

export interface MurvoOptions {
  settings?: Partial<Settings>;
}

/** The program on the virtual desktop, with a data folder of its own. */
export interface Murvo {
  /** Where it keeps its files. */
  readonly data: string;
  /** Variables for its next start. */
  readonly environment: Record<string, string>;
  readonly main: Page;
  readonly pill: Page;
  /** Starts it and waits until its window's page stands. */
  start(...parameters: string[]): Promise<void>;
  /** Makes an account and waits until the program is ready to dictate. */
  signUp(email?: string, password?: string): Promise<void>;
  /** Starts a second copy and gives its exit code. */
  startAgain(...parameters: string[]): Promise<number | string>;
  /** Asks it to quit, as the end of a login session does, and gives its exit code. */
  quit(): Promise<number | string>;
  /** Ends its main process without a word. */
  kill(): Promise<void>;
  /** Ends whatever is left of it. */
  end(): Promise<void>;
  log(): string;
  /** How often the log says this. */
  timesLogged(line: string): number;
  waitForLog(line: string | RegExp, patience?: Patience): Promise<void>;
  /** All its living processes, helpers and page engine included. */
  processes(): ProcessRecord[];
  processorTime(): number;
}

let count = 0;

export function createMurvo(
  session: Session,
  input: Input,
  findBuild: () => Promise<Build>,
  options: MurvoOptions = {},
): Murvo {
  const name = `murvo-${++count}`;
  const home = session.makeFolder(name);
  const config = session.makeFolder(`${name}/config`);
  const data = session.makeFolder(`${name}/config/murvo`);
  const mark = `MURVO_DESKTOP_PROGRAM=${path.basename(session.folder)}-${count}`;
  const logFile = path.join(data, 'murvo.log');
  if (options.settings) {
    const file = path.join(data, 'settings.json');
    writeFileSync(file, JSON.stringify(options.settings));
    session.giveToUser(file);
  }

  const environment: Record<string, string> = {};
  let running: Running | undefined;
  let port = 0;
  const launch = async (parameters: readonly string[]) => {
    const { node, main } = await findBuild();
    return session.start(name, node, [main, ...parameters], {
      cwd: home,
      environment: {
        HOME: home,
        XDG_CONFIG_HOME: config,
        MURVO_DESKTOP_PROGRAM: mark.slice(mark.indexOf('=') + 1),
        QTWEBENGINE_REMOTE_DEBUGGING: `127.0.0.1:${port}`,
        ...environment,
      },
    });
  };
  const page = (which: 'main' | 'pill'): Page => {
    let opened: { port: number; page: Page } | undefined;
    const current = () => {
      if (opened?.port !== port) opened = { port, page: openPage(which, port, input) };
      return opened.page;
    };
    return {
      evaluate: (expression) => current().evaluate(expression),
      until: (expression, patience) => current().until(expression, patience),
      click: (selector) => current().click(selector),
      fill: (selector, text) => current().fill(selector, text),
      collectGarbage: () => current().collectGarbage(),
    };
  };
  const main = page('main');
  const log = () => (existsSync(logFile) ? readFileSync(logFile, 'utf8') : '');
  const processes = () => processesWith(mark);
  const ended = async (within = 10_000) => {
    const program = running;
    if (!program) throw new Error('Murvo was not started');
    const late = new Promise<never>((_, reject) => {
      setTimeout(() => reject(new Error(`Murvo did not end within ${within} ms:\n${log()}`)), within).unref();
    });
    const code = await Promise.race([program.ended, late]);
    running = undefined;
    return code;
  };

  return {
    data,
    environment,
    main,
    pill: page('pill'),
    log,
    processes,

    async start(...parameters) {
      port = await freePort();
      const program = await launch(parameters);
      running = program;
      let over: number | string | undefined;
      void program.ended.then((code) => {
        over = code;
      });
      await until(
        'Murvo’s window',
        async () => over !== undefined || (await main.evaluate('document.readyState === "complete"')),
        { within: 20_000 },
      );
      if (over !== undefined) throw new Error(`Murvo ended at once (${over}):\n${lastLines(program.log)}`);
    },

    async signUp(email = 'ada@example.org', password = 'correct horse') {
      await main.until('murvo.getState().then(({ reachable }) => reachable)');
      const answer = await main.evaluate(`murvo.signup(${JSON.stringify(email)}, ${JSON.stringify(password)})`);
      await main.until('murvo.getState().then(({ state }) => state === "main")').catch(() => {
        throw new Error(`signing up failed: ${JSON.stringify(answer)}`);
      });
      await main.until('murvo.getEnvironment().then(({ globalKeysActive }) => globalKeysActive)');
    },

    startAgain: async (...parameters) => (await launch(parameters)).ended,

    quit() {
      running?.child.kill('SIGTERM');
      return ended();
    },

    async kill() {
      running?.child.kill('SIGKILL');
      await ended();
    },

    async end() {
      for (const { id } of processes()) {
        try {
          // Ends by itself, and takes the AppImage's mount away then.
          if (readlinkSync(`/proc/${id}/exe`).includes('.AppImage')) continue;
          process.kill(id, 'SIGKILL');
        } catch {
          // Helpers end by themselves when the program has gone.
        }
      }
      await until('the end of Murvo’s processes', () => processes().length === 0);
      running = undefined;
    },

    timesLogged: (line) => log().split(line).length - 1,

    async waitForLog(line, patience) {
      const has = typeof line === 'string' ? (text: string) => text.includes(line) : (text: string) => line.test(text);
      await until(`the log line ${line}`, () => has(log()), patience);
    },

    processorTime: () => processes().reduce((sum, { processorTime }) => sum + processorTime, 0),
  };
}
