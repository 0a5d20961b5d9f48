import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Script } from '../../dev/service/control';
import type { Ear } from '../../dev/service/hearing';
import { endServicesAfterEach, startService } from '../../dev/service/testing';
import { type ApiRequest, connectionPool, createApiRequest } from '../service/api-request';
import { startDictation } from './testing';

endServicesAfterEach();
// Nobody has to speak for a second: the clock is put on.
beforeEach(() => vi.useFakeTimers({ toFake: ['Date', 'hrtime'] }));
afterEach(() => vi.useRealTimers());

const SEEDS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10];
const DAYS = 4;
const RECORDINGS_A_DAY = 8;
const PEOPLE = ['ada', 'bob'] as const;

/** Recordings are made of their own words. */
const ear: Ear = {
  open() {
    const heard: Uint8Array[] = [];
    const words = () => Buffer.concat(heard).toString().replaceAll('.', '');
    return {
      write: (bytes) => void heard.push(bytes),
      end: async () => ({ lines: [words()], seconds: 1 }),
      drop() {},
    };
  },
  warm() {},
  close() {},
};

function dice(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (share: number) => next() < share,
    pick: <T>(from: readonly T[]) => from[Math.floor(next() * from.length)] as T,
  };
}

/** One run of the program. Killed, it does nothing more, whatever it was waiting for. */
function startProgram(userData: string, apiBaseUrl: string) {
  const pool = connectionPool();
  const logger = { warn() {} };
  const session = { keepRenewed() {} };
  const request = createApiRequest({ logger, session, pool, deviceIdentity: { current: () => 'device' } });
  let isDead = false;
  const alive = async <T>(value: T): Promise<T> => (isDead ? new Promise<never>(() => {}) : value);
  const apiRequest: ApiRequest = async (...asked) => {
    await alive(null);
    try {
      return await alive(await request(...asked));
    } catch (failure) {
      await alive(null);
      throw failure;
    }
  };
  const rig = startDictation({ apiRequest, userData });
  rig.world.settings.apiBaseUrl = apiBaseUrl;
  // The service is never away for long, as the health poll sees it.
  const poll = setInterval(rig.wakeReachableWaiters, 2);
  return {
    rig,
    async kill() {
      isDead = true;
      clearInterval(poll);
      await pool.destroy();
    },
  };
}

const FAULTS: readonly Omit<Script, 'path'>[] = [
  { cut: 'before' },
  { cut: 'before', times: 5 },
  { cut: 'after', times: 2 },
  { cut: 'answered' },
  { cut: 'answered', times: 5 },
  { delayMs: 20 },
  { status: 401, body: { detail: 'Sign in again.' } },
  { status: 503, body: { detail: 'Busy.' } },
  { status: 403, body: '<h1>Not from this network</h1>' },
];

/** Without an answer: whoever dies between that and the word of it on disk can only send the recording again. */
const DEADLY: readonly Omit<Script, 'path'>[] = [{ hang: 'request' }, { cut: 'after' }, { cut: 'answered' }];

/** Two people at one computer, and a service that both speak to. */
async function household(seed: number) {
  const { chance, pick } = dice(seed);
  const { service, call } = await startService({ ear });
  const tokens = new Map<string, string>();
  const spoken = new Map<string, string[]>(PEOPLE.map((name) => [name, []]));
  for (const name of PEOPLE) {
    const json = { email: `${name}@example.org`, password: 'correct horse' };
    tokens.set(name, (await call('POST', '/auth/signup', { json })).body.access_token);
  }
  const userData = mkdtempSync(path.join(tmpdir(), 'murvo-never-lost-'));
  let program = startProgram(userData, service.url);
  let replies: unknown[] = [];
  let count = 0;

  const signIn = (name: string) =>
    Object.assign(program.rig.world, { token: tokens.get(name), email: `${name}@example.org`, state: 'main' });

  return {
    control: service.control,
    answered: () => Promise.all(replies),

    /** Somebody signs in and speaks, half of the time straight to the service. */
    speak(): void {
      const { recording, requests, oneWays, serial: serialOf } = program.rig;
      const name = pick(PEOPLE);
      signIn(name);
      count += 1;
      const said = `take ${count} of ${name} ${seed}`;
      spoken.get(name)?.push(said);
      const audio = Buffer.from(said.padEnd(300, '.'));
      void recording.beginRecording();
      const serial = serialOf();
      if (chance(0.5)) {
        requests['live-start']({ serial });
        for (let at = 0; at < 200; at += 50) oneWays['live-chunk']({ serial, audio: audio.subarray(at, at + 50) });
        oneWays['live-up']({ serial });
      }
      vi.advanceTimersByTime(1000);
      recording.endRecording();
      replies.push(requests.dictate({ audio, liveSerial: serial }));
    },

    healthPoll: () => void replies.push(program.rig.resendKept('the health poll')),

    async killAndRestart(): Promise<void> {
      await program.kill();
      replies = [];
      program = startProgram(userData, service.url);
      signIn(pick(PEOPLE));
    },

    /** Everybody signs in once more, with a service that works, and sends what is left. */
    async tidyUp(): Promise<void> {
      await Promise.all(replies);
      service.control.reset();
      for (const name of PEOPLE) {
        signIn(name);
        await program.rig.resendKept('the health poll');
        await program.rig.resendKept('Retry on the pill', true);
      }
      expect(readdirSync(path.join(userData, 'pending'))).toEqual([]);
    },

    async compare(): Promise<void> {
      await program.kill();
      for (const name of PEOPLE) {
        const journal = service.accounts.byEmail(`${name}@example.org`)?.history.map((entry) => entry.raw_text);
        expect(journal?.sort()).toEqual(spoken.get(name)?.sort());
      }
    },
  };
}

async function live(seed: number): Promise<void> {
  const { chance, pick } = dice(-seed);
  const { control, answered, ...home } = await household(seed);
  for (let day = 0; day < DAYS; day++) {
    // Each once: a recording that is refused again after a new sign-in is given up.
    const faults = [...FAULTS];
    for (let take = 0; take < RECORDINGS_A_DAY; take++) {
      if (chance(0.2)) {
        await answered();
        control.reset();
        control.script({ path: '/v1/*', ...pick(DEADLY) });
        home.speak();
        await control.waitFor('/v1/*');
        await home.killAndRestart();
      } else {
        const where = pick(['/v1/dictate', '/v1/live/*', '/v1/*']);
        if (chance(0.7)) control.script({ path: where, ...faults.splice(faults.indexOf(pick(faults)), 1)[0] });
        home.speak();
        if (chance(0.5)) await answered();
      }
      if (chance(0.3)) home.healthPoll();
    }
    await home.tidyUp();
  }
  await home.compare();
}

it('whatever happens on the way, every recording reaches its own account, and reaches it once', async () => {
  await Promise.all(SEEDS.map(live));
}, 60_000);
