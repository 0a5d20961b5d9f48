import { html, render } from 'lit-html';
import type { PillListItem } from '../../shared/pill';
import type { Call } from './call';
import { byId, onPress } from './elements';
import { languageName } from './flags';
import type { Frame } from './frame';
import type { Subtitles } from './subtitles';
import type { Words } from './words';

const LEAVE_MS = 1300;
type Side = 'from' | 'to';

export interface LanguagePorts {
  call: Call;
  frame: Frame;
  words: Words;
  subtitles: Subtitles;
}

/** The panel with the languages of a call. */
export function createLanguages({ call, frame, words, subtitles }: LanguagePorts) {
  const { tr } = words;
  const unnamed = { from: 'Авто — узнаю сам', to: 'Как сказано — без перевода' };
  let lists: Record<Side, readonly PillListItem[]> = { from: [], to: [] };
  let leaving = 0;

  function draw(): void {
    for (const side of ['from', 'to'] as const) {
      const chip = ({ id, label }: PillListItem) => html`
        <button
          type="button"
          tabindex="-1"
          class="chip ${id === subtitles.pair[side] ? 'is-on' : ''}"
          @click=${() => choose(side, id)}
        >
          ${languageName(label) || tr(unnamed[side])}
        </button>`;
      render(lists[side].map(chip), byId(side === 'from' ? 'pickFrom' : 'pickTo'));
    }
  }

  async function choose(side: Side, code: string): Promise<void> {
    subtitles.renderPair({ ...subtitles.pair, [side]: code });
    draw();
    const reply = await call('calls-pair', { side, code });
    if (reply.ok) subtitles.renderPair(reply.calls);
  }

  async function openSubPick(): Promise<void> {
    const reply = await call('calls-lists');
    if (!reply.ok || frame.state() !== 'sub') return;
    lists = reply;
    subtitles.renderPair({ ...subtitles.pair, ...reply.now });
    draw();
    frame.go('subpick');
  }

  function closeSubPick(): void {
    if (frame.state() !== 'subpick') return;
    subtitles.show();
    subtitles.renderPair();
  }

  onPress('pickX', closeSubPick);
  onPress('pickOpen', () => {
    void call('calls-open');
    closeSubPick();
  });
  onPress('pickStop', () => call('calls-stop'));

  return {
    openSubPick,
    left(): void {
      if (frame.state() === 'subpick') leaving = window.setTimeout(closeSubPick, LEAVE_MS);
    },
    keepOpen: () => clearTimeout(leaving),
  };
}
