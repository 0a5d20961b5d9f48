/*
 * Draws the forms for signing in, signing up and resetting a password, and carries out what they
 * send. The views read the closure's variables, and the handlers change these and ask for a
 * redraw. A submit goes through `submits` to the action of the current form, and its request runs
 * inside `during`. A refusal ends in `complain`; a successful entry or new password ends in
 * `signedIn`. A reset takes two steps: 'reset' asks for a code by mail, then 'code' sends it with
 * the new password.
 */
import { html } from 'lit-html';
import type { SignInReply } from '../../shared/account';
import type { TextKey } from '../../texts';
import { emailCompletion, rememberEmail } from '../engine/known-emails';
import { LEAST_PASSWORD, passwordScore } from '../engine/password';
import { ask } from '../kit/ask';
import { fillText } from '../kit/i18n';
import { reasonOf } from '../kit/reason';
import { icon, type Sheet, when } from './sheet';

type Form = 'signin' | 'signup' | 'reset' | 'code';

/**
 * Indexed by the password score, weakest first; the four entries match the `max` of 3 on the
 * progress bar.
 */
const STRENGTHS: readonly TextKey[] = ['pwShort', 'pwWeak', 'pwFair', 'pwGood'];
const EMPTY = { name: '', email: '', password: '', code: '', newPassword: '' };

type SigningIn = <Reply>(answer: Promise<Reply>) => Promise<Reply>;

/** Signing in, signing up, and a new password by mail. The page stays as it is while `signingIn` waits. */
export function createAuth({ engine, api, text, redraw, afterDrawing }: Sheet, signingIn: SigningIn) {
  let form: Form = 'signin';
  let typed = { ...EMPTY };
  // Which way in is waiting for its answer. `submit` and `google` do nothing while it is set.
  let busy: 'mail' | 'google' | null = null;
  let error = '';
  let note = '';
  // The number shown in the merge question, null while there is no question. Zero still asks, so
  // test it against null and not for truth.
  let merge: number | null = null;
  const peeked = new Set<string>();

  // Sets both messages at once: one that is not given is cleared, and a call without arguments
  // clears both.
  function say(changes: { error?: string; note?: string } = {}) {
    error = changes.error ?? '';
    note = changes.note ?? '';
    redraw();
  }

  function go(next: Form) {
    form = next;
    say();
    if (next === 'reset' || next === 'code') {
      const field = next === 'reset' ? '#reset-email' : '#reset-code';
      // The field of the next form is not in the document until the redraw is done, so the focus
      // has to wait for it.
      afterDrawing(() => document.querySelector<HTMLInputElement>(field)?.focus());
    }
  }

  async function signedIn() {
    // Passwords, code and name are dropped before the first wait; the address stays for the next
    // time the form is shown.
    typed = { ...EMPTY, email: typed.email };
    merge = null;
    form = 'signin';
    const state = await ask(() => api.getState());
    if (state) engine.applyState(state);
    if (state?.state === 'main' && state.settings.welcomed) engine.showPanel('dictate');
  }

  // Takes a function, not a promise, so that the old messages are gone and the busy state is set
  // before the request starts. `busy` is cleared before the caller sees the answer, which can be
  // null.
  async function during<Reply>(who: 'mail' | 'google', call: () => Promise<Reply>): Promise<Reply | null> {
    busy = who;
    say();
    const answer = await ask(() => signingIn(call()));
    busy = null;
    redraw();
    return answer;
  }

  const complain = (answer: SignInReply | null, otherwise: string) => say({ error: reasonOf(answer, otherwise) });

  async function enter() {
    const isNew = form === 'signup';
    // Copied before the wait, since the fields can change meanwhile: the address remembered is
    // then the one that was sent. The password is not trimmed, so spaces at its ends count.
    const [email, password, name] = [typed.email.trim(), typed.password, typed.name.trim()];
    const answer = await during('mail', () => (isNew ? api.signup(email, password) : api.login(email, password)));
    if (!answer?.ok) return complain(answer, text('authErrorGeneric'));
    rememberEmail(email);
    // Never worth the new account.
    if (isNew && name) ask(() => api.saveProfileName(name));
    await signedIn();
  }

  // Can take two rounds. The first call has no decision; an answer with `mergeRequired` opens the
  // question, and its buttons call again with 'merge' or 'discard'.
  async function google(decision?: 'merge' | 'discard') {
    if (busy) return;
    merge = null;
    const answer = await during('google', () => api.googleSignIn(decision));
    if (answer?.ok) return signedIn();
    // Cancelling is no error, so the form comes back without a message.
    if (answer?.cancelled) return;
    if (!answer?.mergeRequired) return complain(answer, text('googleFailed'));
    merge = answer.guest ?? 0;
    redraw();
  }

  async function askForCode(told: TextKey) {
    const email = typed.email.trim();
    // The resend link calls this without submitting the form, so the browser's `required` check
    // does not run on that way.
    if (!email) return;
    const answer = await during('mail', () => api.requestReset(email));
    if (!answer?.ok) return complain(answer, text('resetFailed'));
    go('code');
    // Has to follow `go`, which clears the messages. After a resend the form is 'code' already,
    // and `go` just puts the focus back on its field.
    say({ note: text(told) });
  }

  async function setNewPassword() {
    const [email, code, password] = [typed.email.trim(), typed.code.trim(), typed.newPassword];
    if (password.length < LEAST_PASSWORD) return say({ error: text('pwShort') });
    const answer = await during('mail', () => api.resetWithCode(email, code, password));
    if (!answer?.ok) return complain(answer, text('resetFailed'));
    rememberEmail(email);
    await signedIn();
  }

  const submits: Record<Form, () => Promise<void>> = {
    signin: enter,
    signup: enter,
    reset: () => askForCode('resetSent'),
    code: setNewPassword,
  };
  const submit = (event: Event) => {
    event.preventDefault();
    // While Google is waiting the main button is still enabled, so this check is what stops a
    // second request.
    if (!busy) submits[form]();
  };

  // Redraws on every keystroke, because the password strength and the offered rest of the address
  // are worked out from `typed`.
  const write = (field: keyof typeof typed) => (event: Event) => {
    typed[field] = (event.target as HTMLInputElement).value;
    redraw();
  };

  /** Tab takes the offered rest; the arrows only where the caret could go no further. */
  function takeRest(event: KeyboardEvent) {
    const input = event.target as HTMLInputElement;
    const rest = emailCompletion(typed.email);
    // An email input reports null for `selectionStart`, which counts as being at the end.
    const isAtEnd = input.selectionStart === null || input.selectionStart === input.value.length;
    const takes = event.key === 'Tab' || (['ArrowRight', 'End'].includes(event.key) && isAtEnd);
    // Without a rest to take, Tab moves on as usual, and Shift+Tab still goes back.
    if (!rest || !takes || event.shiftKey) return;
    event.preventDefault();
    typed.email += rest;
    redraw();
  }

  const emailField = (id: string, isFixed = false) => html`
    <label class="field ghost-wrap">
      <input id=${id} type="email" required autocomplete="username" placeholder=${text('fieldEmail')} .value=${typed.email}
        ?readonly=${isFixed} @input=${write('email')} @keydown=${takeRest} />
      ${when(
        !isFixed && emailCompletion(typed.email),
        () =>
          html`<span class="ghost-text" aria-hidden="true"><span class="ghost-seen">${typed.email}</span>${emailCompletion(typed.email)}</span>`,
      )}
    </label>`;

  function passwordField(id: string, field: 'password' | 'newPassword', label: TextKey, isNew: boolean) {
    const isShown = peeked.has(id);
    const peek = () => {
      // `delete` tells whether the id was there, so one line switches both ways: shown becomes
      // hidden, and hidden becomes shown.
      if (!peeked.delete(id)) peeked.add(id);
      redraw();
    };
    return html`
      <label class="field">
        <input id=${id} type=${isShown ? 'text' : 'password'} required minlength=${LEAST_PASSWORD} placeholder=${text(label)}
          autocomplete=${isNew ? 'new-password' : 'current-password'} .value=${typed[field]} @input=${write(field)} />
        <button type="button" class="round is-sm ${isShown ? 'is-on' : ''}" aria-label=${text('showPassword')} aria-pressed=${isShown}
          @click=${peek}>${icon('eyeoff')}</button>
      </label>`;
  }

  function strength() {
    const score = passwordScore(typed.password);
    // An empty field shows the general hint instead of calling the password short.
    const hint = typed.password ? (STRENGTHS[score] ?? 'pwShort') : 'passwordHint';
    return html`
      <div id="auth-strength">
        <progress class="prog" max="3" value=${score}></progress><span id="strength-hint" class="dim">${text(hint)}</span>
      </div>`;
  }

  // Needs `type="button"`: inside a form a button without a type submits it, which is what `main`
  // relies on.
  const link = (id: string, label: TextKey, act: () => void) => html`
    <button type="button" id=${id} class="link" @click=${act}>${text(label)}</button>`;
  const main = (id: string, label: TextKey) => html`
    <button id=${id} class="btn is-lg is-main ${busy === 'mail' ? 'is-busy' : ''}" ?disabled=${busy === 'mail'}>${text(label)}</button>`;
  const told = () => html`
    ${when(error, () => html`<p class="error" role="alert">${error}</p>`)}
    ${when(note, () => html`<p class="dim" role="status">${note}</p>`)}`;

  const mergeView = () => html`
    <div id="auth-merge" class="card">
      <b>${text('mergeTitle')}</b>
      <p id="auth-merge-body" class="dim">${fillText(text('mergeBody'), merge ?? 0)}</p>
      <div class="line-of">
        <button type="button" id="auth-merge-move" class="btn is-main" @click=${() => google('merge')}>${text('mergeMove')}</button>
        <button type="button" id="auth-merge-keep" class="btn" @click=${() => google('discard')}>${text('mergeKeep')}</button>
      </div>
    </div>`;

  // One form serves both ways in, and `typed` is shared, so switching between them keeps what was
  // entered. Signing up adds the name and the strength; signing in has the link to the reset
  // instead.
  function enterView(isNew: boolean) {
    return html`
      <form id="auth-form" class="sheet-form" @submit=${submit}>
        <h1 id="auth-title">${text(isNew ? 'authTitleSignup' : 'authTitleSignin')}</h1>
        <p class="dim">${text('authSubtitle')}</p>
        ${when(
          isNew,
          () =>
            html`<label class="field"><input id="auth-name" autocomplete="name" placeholder=${text('fieldName')} .value=${typed.name} @input=${write('name')} /></label>`,
        )}
        ${emailField('auth-email')} ${passwordField('auth-password', 'password', 'fieldPassword', isNew)}
        ${isNew ? strength() : link('auth-forgot', 'forgotPassword', () => go('reset'))}
        ${told()} ${when(merge !== null, mergeView)} ${main('auth-submit', isNew ? 'submitSignup' : 'submitSignin')}
        <p class="dim">${text('orDivider')}</p>
        <button type="button" id="auth-google" class="btn is-lg" ?disabled=${busy !== null} @click=${() => google()}>${text('googleSignIn')}</button>
        <p class="dim">
          ${text(isNew ? 'togglePromptSignin' : 'togglePromptSignup')}
          ${link('auth-switch', isNew ? 'toggleActionSignin' : 'toggleActionSignup', () => go(isNew ? 'signin' : 'signup'))}
        </p>
      </form>`;
  }

  /** On the second step the address is fixed: the code belongs to it. */
  function resetView(hasCode: boolean) {
    return html`
      <form id="reset-form" class="sheet-form" @submit=${submit}>
        <h1>${text('resetTitle')}</h1>
        <p id="reset-sub" class="dim">${text(hasCode ? 'resetSubCode' : 'resetSubEmail')}</p>
        ${emailField('reset-email', hasCode)}
        ${when(
          hasCode,
          () => html`
            <label class="field">
              <input id="reset-code" required inputmode="numeric" autocomplete="one-time-code" maxlength="12" placeholder=${text('fieldCode')}
                .value=${typed.code} @input=${write('code')} />
            </label>
            ${passwordField('reset-password', 'newPassword', 'fieldNewPassword', true)}
            ${link('reset-resend', 'resendCode', () => askForCode('resetSentAgain'))}`,
        )}
        ${told()} ${main('reset-submit', hasCode ? 'resetApply' : 'resetSend')}
        ${link('reset-back', 'backToSignin', () => go('signin'))}
      </form>`;
  }

  return () => (form === 'signin' || form === 'signup' ? enterView(form === 'signup') : resetView(form === 'code'));
}
