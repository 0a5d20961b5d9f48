import type { MurvoBridge } from '../../../shared/channels';
import { LEAST_PASSWORD } from '../../engine/password';
import { ask } from '../../kit/ask';
import { latest } from '../../kit/latest';
import { reasonOf } from '../../kit/reason';

/** What the mail row asks for. */
export type Mode = 'email' | 'login' | 'signup' | 'reset';
export type Way = 'google' | 'mail';
export type Field = 'email' | 'code' | 'password';

export interface SignInPorts {
  api: Pick<MurvoBridge, 'login' | 'signup' | 'requestReset' | 'resetWithCode' | 'googleSignIn'>;
  rememberEmail(email: string): void;
  /** The program may have missed the state that a sign-in brings. */
  readState(): Promise<void>;
  changed(): void;
}

export type SignIn = ReturnType<typeof createSignIn>;

const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const SHOWN_MS = 650;
const REFUSED = {
  login: 'Не получилось войти — проверьте почту и пароль',
  signup: 'Не получилось создать аккаунт',
  reset: 'Код не подошёл — проверьте письмо',
} as const;

/** Nobody is signed in yet, nothing is asked, nothing has gone wrong. */
const START = {
  mode: 'email' as Mode,
  isMailOpen: false,
  /** What went wrong: a phrase, or a finished sentence; and the field it is about. */
  problem: '',
  problemIn: null as Field | null,
  /** The dictations made here without an account, when the person has to say what becomes of them. */
  guest: null as number | null,
  /** Which way is being tried, and which one has led in. */
  working: null as Way | null,
  done: null as Way | null,
};

/** The ways in. Codes and passwords pass through from their fields and are kept nowhere. */
export function createSignIn({ api, changed, ...ports }: SignInPorts) {
  const box = { ...START, email: '' };
  const turn = latest();

  function set(changes: Partial<typeof box>) {
    Object.assign(box, changes);
    changed();
  }
  const complain = (problem: string, problemIn: Field | null = null) => set({ problem, problemIn });
  const isBusy = () => box.working !== null || box.done !== null;

  function during<Reply>(way: Way, call: () => Promise<Reply>): Promise<Reply | null> {
    set({ working: way, problem: '', problemIn: null });
    return ask(call);
  }

  async function signedIn(way: Way) {
    set({ working: null, done: way, guest: null });
    await new Promise((resolve) => setTimeout(resolve, SHOWN_MS));
    await ports.readState();
    set(START);
  }

  function takeEmail(typed: string) {
    const email = typed.trim();
    if (!ADDRESS.test(email)) return complain('Похоже, в адресе ошибка', 'email');
    set({ email, mode: 'login', problem: '', problemIn: null });
  }

  function wrongIn(mode: Mode, code: string, password: string): [problem: string, field: Field] | null {
    if (mode === 'reset' && !code) return ['Введите код из письма', 'code'];
    if (mode !== 'reset' && !password) return ['Введите пароль', 'password'];
    if (mode !== 'login' && password.length < LEAST_PASSWORD) return ['Пароль — от 8 символов', 'password'];
    return null;
  }

  async function submit(typed: Record<Field, string>) {
    if (isBusy()) return;
    const { mode, email } = box;
    if (mode === 'email') return takeEmail(typed.email);
    const [code, { password }] = [typed.code.trim(), typed];
    const wrong = wrongIn(mode, code, password);
    if (wrong) return complain(...wrong);

    const requests = {
      login: () => api.login(email, password),
      signup: () => api.signup(email, password),
      reset: () => api.resetWithCode(email, code, password),
    };
    const answer = await during('mail', requests[mode]);
    if (answer?.ok) {
      ports.rememberEmail(email);
      return signedIn('mail');
    }
    if (answer?.changed) set({ working: null, mode: 'login', problem: 'Пароль изменён — войдите с новым' });
    else set({ working: null, problem: reasonOf(answer, REFUSED[mode]) });
  }

  async function sendCode() {
    if (isBusy()) return;
    const answer = await during('mail', () => api.requestReset(box.email));
    if (answer?.ok) set({ working: null, mode: 'reset' });
    else set({ working: null, problem: reasonOf(answer, 'Не получилось отправить код') });
  }

  async function google(merge?: 'merge' | 'discard') {
    if (isBusy()) return;
    const isCurrent = turn();
    box.guest = null;
    const answer = await during('google', () => api.googleSignIn(merge));
    if (!isCurrent()) return;
    if (answer?.ok) return signedIn('google');
    if (answer?.cancelled) return set({ working: null });
    if (answer?.mergeRequired) return set({ working: null, guest: answer.guest ?? 0 });
    set({ working: null, problem: reasonOf(answer, 'Не получилось войти через Google — попробуйте ещё раз') });
  }

  return {
    box: box as Readonly<typeof box>,
    isBusy,
    submit,
    sendCode,
    google,
    /** The browser's window may be closed without a word; nobody should have to wait for it. */
    stopWaiting() {
      turn();
      set({ working: null });
    },
    /** What went wrong is being put right. */
    typing: () => set({ problem: '', problemIn: null }),
    openMail: () => void (isBusy() || set({ isMailOpen: true, problem: '', problemIn: null })),
    turnTo: (mode: Mode) => void (isBusy() || set({ mode, problem: '', problemIn: null })),
    /** Somebody was signed out: the next person finds it as it was at the start. */
    reset() {
      turn();
      set(START);
    },
  };
}
