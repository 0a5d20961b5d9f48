/*
 * Draws the sign-in page: a Google button beside either a mail button or a form whose fields
 * follow the mode, from address to password, new account or code. The signIn object owns the mode,
 * the problem and the busy state in box, which is read at each drawing. Kept here is only what the
 * fields show: the typed address, whether the password is visible and its strength. Mail actions
 * go through act, which waits for the result and then puts the focus into the field that needs it.
 */
import { html, nothing, svg } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { emailCompletion, rememberEmail } from '../../engine/known-emails';
import { passwordScore } from '../../engine/password';
import { ask } from '../../kit/ask';
import type { U2 } from '../u2';
import { createSignIn, type Field, type Mode, type Way } from './sign-in';
import type { Step } from './step';

/**
 * Needs the svg tag of lit-html: with html these paths would be made outside the SVG namespace and
 * not be drawn.
 */
const GOOGLE = svg`
  <path fill="#ea4335" d="M24 9.5c3.54 0 6.71 1.22 9.21 3.6l6.85-6.85C35.9 2.38 30.47 0 24 0 14.62 0 6.51 5.38 2.56 13.22l7.98 6.19C12.43 13.72 17.74 9.5 24 9.5z" />
  <path fill="#4285f4" d="M46.98 24.55c0-1.57-.15-3.09-.38-4.55H24v9.02h12.94c-.58 2.96-2.26 5.48-4.78 7.18l7.73 6c4.51-4.18 7.09-10.36 7.09-17.65z" />
  <path fill="#fbbc05" d="M10.53 28.59A14.5 14.5 0 0 1 9.77 24c0-1.6.27-3.14.76-4.59l-7.98-6.19A24 24 0 0 0 0 24c0 3.88.92 7.54 2.56 10.78z" />
  <path fill="#34a853" d="M24 48c6.48 0 11.93-2.13 15.89-5.81l-7.73-6c-2.15 1.45-4.92 2.3-8.16 2.3-6.26 0-11.57-4.22-13.47-9.91l-7.98 6.19C6.51 42.62 14.62 48 24 48z" />`;

/**
 * The email mode has no title, because the title line shows the address already given and a link
 * to change it.
 */
const TITLES: Partial<Record<Mode, string>> = {
  login: 'Вход',
  signup: 'Новый аккаунт',
  reset: 'Код отправлен на',
};
const PASSWORDS: Partial<Record<Mode, string>> = {
  login: 'Пароль',
  signup: 'Придумайте пароль',
  reset: 'Новый пароль',
};
/**
 * The password score is the index here; a score outside the list falls back to pwShort.
 */
const STRENGTHS = ['pwShort', 'pwWeak', 'pwFair', 'pwGood'] as const;

export interface SignInStep extends Step {
  reset(): void;
}

export function createSignInStep(u2: U2, redraw: () => void): SignInStep {
  const { api, engine, tr, ic } = u2;
  const { text } = engine.language;
  /** What stands in the address field, for the rest that is offered behind it. */
  let typedEmail = '';
  // Kept outside the input, as each redraw sets its type from this.
  let isPeeked = false;
  /** Of the new password, as it is typed; null while there is none. */
  let strength: number | null = null;

  const signIn = createSignIn({
    api,
    rememberEmail,
    changed: redraw,
    async readState() {
      const state = await ask(() => api.getState());
      if (state) engine.applyState(state);
    },
  });
  // Taken once and read ever after, so signIn has to change this object in place; a replaced one
  // would never be seen here.
  const { box } = signIn;

  function focusField() {
    // The field marked invalid comes first, else the first one in the row: in reset mode that is
    // the code, not the password.
    const row = u2.obRoot.querySelector('.auth-row');
    const field = row?.querySelector<HTMLInputElement>('[aria-invalid=true]') ?? row?.querySelector('input');
    field?.focus();
    // The next letter replaces what was refused as a whole, and the address of somebody before; not what lacks a letter.
    const isOld = box.mode === 'email' && !box.problem;
    if (isOld || (box.problem && !box.problemIn)) field?.select();
  }

  /** The code of the letter before holds no longer. */
  async function sendAgain() {
    await signIn.sendCode();
    const field = u2.obRoot.querySelector<HTMLInputElement>('[name=code]');
    // The mode stays the same, so the input is kept along with its text and has to be emptied by
    // hand. After a failed sending the text stays.
    if (field && !box.problem) field.value = '';
  }

  /** The new fields are empty, so what was known of the old ones goes. */
  async function act(run: () => unknown) {
    // Remembered before running, to tell a new form from a refused one. From login to signup the
    // password is hidden again and its strength forgotten; after a wrong password both stay as
    // they were.
    const { mode } = box;
    typedEmail = '';
    await run();
    if (box.mode !== mode) {
      isPeeked = false;
      strength = null;
      redraw();
    }
    // Comes after the redraw, since the fields of a new mode exist only then.
    focusField();
  }

  async function google(merge?: 'merge' | 'discard') {
    await signIn.google(merge);
    // If the sign-in ended in the question about earlier dictations, its first button takes the
    // focus; otherwise nothing is found and the focus stays.
    u2.obRoot.querySelector<HTMLElement>('.auth-merge .btn')?.focus();
  }

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    const form = event.currentTarget;
    if (!(form instanceof HTMLFormElement)) return;
    const fields = new FormData(form);
    // A field that the mode doesn't have gives an empty text: in login mode only the password is
    // filled. The values are read before act runs, while the fields are still there.
    const typed = (name: Field) => String(fields.get(name) ?? '');
    act(() => signIn.submit({ email: typed('email'), code: typed('code'), password: typed('password') }));
  }

  /** Tab takes the offered rest; the arrows only where the caret could go no further. */
  function takeRest(event: KeyboardEvent) {
    const input = event.currentTarget as HTMLInputElement;
    const rest = emailCompletion(input.value);
    const isAtEnd = input.selectionStart === input.value.length;
    if (!rest || !isAtEnd || event.shiftKey || !['Tab', 'ArrowRight', 'End'].includes(event.key)) return;
    event.preventDefault();
    input.value += rest;
    // Setting the value from code fires no input event, so the copy behind the field is updated
    // here.
    typedEmail = input.value;
    redraw();
  }

  // With nothing, lit-html removes the attribute, so the search for an invalid field in focusField
  // finds only the one at fault.
  const isWrong = (field: Field) => (box.problemIn === field ? 'true' : nothing);

  // The type is text because an email input gives no caret position, which takeRest needs. The
  // value is bound to box.email, and lit-html writes it only when that changes, so a redraw while
  // typing leaves the letters alone.
  const emailField = () => html`
    <label class="field ghost-wrap">
      <input name="email" type="text" inputmode="email" autocomplete="email" spellcheck="false" placeholder="name@example.com"
        aria-label=${text('fieldEmail')} aria-invalid=${isWrong('email')} aria-describedby="auth-problem" .value=${box.email}
        @keydown=${takeRest} @input=${(event: Event) => {
          typedEmail = (event.target as HTMLInputElement).value;
          signIn.typing();
        }} />
      <span class="ghost" aria-hidden="true"><i>${typedEmail}</i>${emailCompletion(typedEmail)}</span>
    </label>`;

  // The numeric mode only chooses the on-screen keyboard; letters can be typed too.
  const codeField = () => html`
    <label class="field">
      <input name="code" type="text" inputmode="numeric" autocomplete="one-time-code" maxlength="12"
        placeholder=${tr('Код из письма')} aria-label=${tr('Код из письма')} aria-invalid=${isWrong('code')}
        aria-describedby="auth-problem" @input=${signIn.typing} />
    </label>`;

  function passwordField() {
    // The autocomplete value tells a password manager whether to fill in the saved password or to
    // offer a new one.
    const label = tr(PASSWORDS[box.mode] ?? '');
    const peek = () => {
      isPeeked = !isPeeked;
      redraw();
    };
    const weigh = ({ target }: Event) => {
      const { value } = target as HTMLInputElement;
      // An emptied field goes back to null, so the general hint about length returns instead of a
      // verdict.
      strength = value ? passwordScore(value) : null;
      signIn.typing();
    };
    return html`
      <label class="field">
        <input name="password" type=${isPeeked ? 'text' : 'password'} placeholder=${label} aria-label=${label} spellcheck="false"
          autocomplete=${box.mode === 'login' ? 'current-password' : 'new-password'} aria-invalid=${isWrong('password')}
          aria-describedby="auth-problem auth-strength" @input=${weigh} />
        <button class="round is-sm" type="button" aria-label=${text('showPassword')} title=${text('showPassword')}
          aria-pressed=${isPeeked} @click=${peek}>${ic('eyeoff', 'sm')}</button>
      </label>`;
  }

  // The button type matters: inside the form a plain button would submit it.
  const link = (phrase: string, run: () => unknown) =>
    html`<button class="link" type="button" @click=${() => act(run)}>${tr(phrase)}</button>`;
  // Functions, so that only the links of the current mode are built.
  const links: Record<Mode, () => unknown> = {
    email: () => nothing,
    login: () => [
      link('Нет аккаунта? Создать', () => signIn.turnTo('signup')),
      link('Забыли пароль?', signIn.sendCode),
    ],
    signup: () => link('Уже есть аккаунт? Войти', () => signIn.turnTo('login')),
    // Sending again uses sendAgain, not signIn.sendCode, because here an old code may still stand
    // in the field.
    reset: () => [link('Отправить код ещё раз', sendAgain), link('Вспомнил пароль', () => signIn.turnTo('login'))],
  };

  // Drawn once at a time, inside the form when it is open and below the buttons otherwise, so its
  // id stays unique for the fields that refer to it.
  const problem = () => html`<p id="auth-problem" class="auth-problem" role="alert">${tr(box.problem)}</p>`;

  function mailRow() {
    const { mode, working } = box;
    const title = TITLES[mode];
    // The result is keyed by mode below. Login and signup both have a single password field, and
    // without the key lit-html would reuse the input and carry the typed password over.
    const fields =
      mode === 'email' ? emailField() : html`${mode === 'reset' ? codeField() : nothing}${passwordField()}`;
    return html`
      <form class="auth-row" novalidate @submit=${submit}>
        ${title ? html`<p class="auth-who">${tr(title)} <b class="cut">${box.email}</b>${link('Изменить', () => signIn.turnTo('email'))}</p>` : nothing}
        <div class="auth-fields">
          <div>${keyed(mode, fields)}</div>
          <button class="btn is-main auth-go ${working === 'mail' ? 'is-busy' : ''}" ?disabled=${signIn.isBusy()}
            aria-label=${tr('Продолжить')} title=${tr('Продолжить')}>${ic(box.done ? 'check' : 'arrow')}</button>
        </div>
        ${problem()}
        <p id="auth-strength" class="ss" ?hidden=${mode !== 'signup' || box.problem !== ''}>
          ${strength === null ? tr('От 8 символов') : text(STRENGTHS[strength] ?? 'pwShort')}
        </p>
        <p class="auth-links">${links[mode]()}</p>
      </form>`;
  }

  function bigButton(way: Way, phrase: string, picture: unknown, press: () => unknown) {
    // Only the way that succeeded gets the tick and the new text, only the one at work looks busy,
    // and both are held meanwhile.
    const isDone = box.done === way;
    const classes = [isDone && 'is-main', box.working === way && 'is-busy', signIn.isBusy() && 'is-held'];
    // Unlike disabled, aria-disabled keeps the button focusable and doesn't stop clicks, so press
    // is still called while it is busy.
    return html`
      <button class="btn is-lg ${classes.filter(Boolean).join(' ')}" aria-disabled=${signIn.isBusy()} @click=${press}>
        ${isDone ? ic('check') : picture}${tr(isDone ? 'Вы вошли' : phrase)}
      </button>`;
  }

  // Either button runs the Google sign-in again, this time with the choice.
  const mergeQuestion = (guest: number) => html`
    <div class="card auth-merge" role="group" aria-labelledby="auth-merge">
      <p id="auth-merge">${tr(
        'На этом компьютере уже есть %1 диктовок без входа. Перенести их в ваш аккаунт?',
        guest,
      )}</p>
      <button class="btn is-main" @click=${() => google('merge')}>${tr('Перенести')}</button>
      <button class="btn" @click=${() => google('discard')}>${tr('Не переносить')}</button>
    </div>`;

  return {
    name: 'Вход',
    reset: signIn.reset,
    // The open form takes the place of the mail button, while Google stays above it. Cancel is
    // there only while Google is being waited for.
    view: () => html`
      <svg class="ob-wave" aria-hidden="true"><use href="#ribbon" /></svg>
      <h1 tabindex="-1">${tr('Говори по-своему.')}<br /><em>${tr('Пиши на их языке.')}</em></h1>
      <p class="lead">${tr('Войдите, чтобы ваш голос и словарь были с вами на всех устройствах.')}</p>
      <div class="auth">
        ${bigButton('google', 'Войти через Google', html`<svg class="ic g" viewBox="0 0 48 48" aria-hidden="true">${GOOGLE}</svg>`, () => google())}
        ${box.isMailOpen ? mailRow() : bigButton('mail', 'Войти по почте', ic('mail'), () => act(signIn.openMail))}
        ${box.working === 'google' ? html`<button class="link" @click=${signIn.stopWaiting}>${tr('Отмена')}</button>` : nothing}
        ${box.isMailOpen ? nothing : problem()}
        ${box.guest === null ? nothing : mergeQuestion(box.guest)}
      </div>
      <p class="ob-note">${tr('Продолжая, вы принимаете условия и политику конфиденциальности')}</p>`,
  };
}
