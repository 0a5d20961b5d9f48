import { html, render } from 'lit-html';
import { ask } from '../kit/ask';
import type { Join } from '../ui2/core';

/** Signing in until the first launch stands. */
export const joinPlainSignIn: Join = ({ engine, api, obRoot, on }) => {
  const { text } = engine.language;
  let signingUp = false;
  let busy = false;
  let refusal = '';

  async function signIn(event: SubmitEvent) {
    event.preventDefault();
    const form = event.currentTarget;
    if (busy || !(form instanceof HTMLFormElement)) return;
    const entered = new FormData(form);
    const [email, password] = [String(entered.get('email')).trim(), String(entered.get('password'))];
    busy = true;
    refusal = '';
    draw();
    const answer = await ask(() => (signingUp ? api.signup(email, password) : api.login(email, password)));
    busy = false;
    if (answer?.ok) engine.account.saveSettings({ welcomed: true });
    else refusal = answer?.message || text('genericError');
    if (isAsked()) draw();
  }

  function draw() {
    render(
      html`
        <div class="place"><form class="sign-in" @submit=${signIn}>
          <h1>${text(signingUp ? 'authTitleSignup' : 'authTitleSignin')}</h1>
          <label class="field">
            <input name="email" type="email" required autocomplete="username" placeholder=${text('fieldEmail')} />
          </label>
          <label class="field">
            <input name="password" type="password" required minlength="8" placeholder=${text('fieldPassword')}
              autocomplete=${signingUp ? 'new-password' : 'current-password'} />
          </label>
          <p class="error" role="alert">${refusal}</p>
          <button class="btn is-lg is-main ${busy ? 'is-busy' : ''}">${text(signingUp ? 'submitSignup' : 'submitSignin')}</button>
          <p class="dim">
            ${text(signingUp ? 'togglePromptSignin' : 'togglePromptSignup')}
            <button class="link" type="button" @click=${() => {
              signingUp = !signingUp;
              refusal = '';
              draw();
            }}>${text(signingUp ? 'toggleActionSignin' : 'toggleActionSignup')}</button>
          </p>
        </form></div>`,
      obRoot,
    );
  }
  const isAsked = () => !obRoot.hidden && engine.account.state()?.state === 'auth';
  on('state', () => (isAsked() ? draw() : render('', obRoot)));
  on('lang', () => void (isAsked() && draw()));
  return {};
};
