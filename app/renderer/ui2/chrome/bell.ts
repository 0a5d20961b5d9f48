import { html, nothing, render } from 'lit-html';
import type { IconName } from '../core/icons';
import type { Screen } from '../core/routing';
import type { Join } from '../u2';

interface Item {
  /** Holds what it tells of, so that news of the same kind is unread again. */
  id: string;
  icon: IconName;
  title: string;
  text: string;
  time?: string;
  /** Without one it leads to the update. */
  screen?: Screen;
}

/** What waits for the person: a new version, today's questions, an answer of the support. */
export const joinBell: Join = (u2) => {
  const { tr, ic } = u2;
  const place = u2.barPlace('bell');
  const read = new Set<string>();
  const panel = u2.makePop({ panel: () => place.querySelector('.menu'), redraw: draw });
  let answers = 0;

  function items(): Item[] {
    const { avail, ver, canInstall } = u2.updateState;
    const { goal, today } = u2.daily() ?? { goal: 0, today: 0 };
    const questionsLeft = goal - today;
    const all: (Item | false)[] = [
      avail && {
        id: `upd-${ver}`,
        icon: 'download',
        title: tr('Murvo %1 вышел', ver),
        text: tr(canInstall ? 'Уже скачано — установится при перезапуске.' : 'Новая версия на сайте.'),
      },
      questionsLeft > 0 && {
        id: `daily-${new Date().toDateString()}`,
        icon: 'person',
        title: tr('%1 вопросов о вашем стиле на сегодня', questionsLeft),
        text: tr('Каждый ответ уточняет, как Murvo пишет вашим голосом.'),
        time: tr('сегодня'),
        screen: 'voice',
      },
      answers > 0 && {
        id: `support-${answers}`,
        icon: 'chat',
        title: tr('Ответ поддержки'),
        text: tr('Новых сообщений: %1', answers),
        screen: 'support',
      },
    ];
    return all.filter((item): item is Item => item !== false);
  }

  u2.engine.records.support.onUnread((count) => {
    answers = count;
    // Nearly every answer comes alone: the next one has to be news too.
    if (answers === 0) for (const id of read) if (id.startsWith('support-')) read.delete(id);
    draw();
  });

  function follow(item: Item) {
    read.add(item.id);
    u2.closePops();
    draw();
    if (item.screen) u2.show(item.screen);
    else u2.openUpdate();
  }

  function readAll() {
    for (const { id } of items()) read.add(id);
    draw();
  }

  const row = (item: Item) => html`
    <button class="news-item ${read.has(item.id) ? '' : 'is-new'}" @click=${() => follow(item)}>
      ${ic(item.icon)}
      <span class="grow">
        <span class="tt">${item.title}</span><span class="ss">${item.text}</span>
        ${item.screen ? nothing : html`<span class="btn is-sm">${tr('Обновить')}</span>`}
      </span>
      <span class="tag">${item.time ?? nothing}${read.has(item.id) ? nothing : html`<i class="dot"></i>`}</span>
    </button>`;

  const panelView = (all: Item[], unread: number) => html`
    <div class="menu pop is-news">
      <header>
        <b>${tr('Уведомления')}</b>${unread ? html`<span class="count">${unread}</span>` : nothing}
        <span class="grow"></span>
        <button class="btn is-sm is-quiet" ?disabled=${!unread} @click=${readAll}>${tr('Прочитать все')}</button>
      </header>
      ${all.length ? all.map(row) : html`<p class="nothing">${tr('Пока ничего нового')}</p>`}
    </div>`;

  function draw() {
    const all = items();
    const unread = all.filter(({ id }) => !read.has(id)).length;
    const name = tr('Уведомления');
    render(
      html`
        <button id="u2-bell" class="round bell" data-tip=${panel.isOpen() ? nothing : name} aria-expanded=${panel.isOpen()}
          aria-label=${unread ? `${name}: ${unread}` : name} @click=${panel.toggle}>
          ${ic('bell')}${unread ? html`<i class="dot"></i>` : nothing}
        </button>
        ${panel.isOpen() ? panelView(all, unread) : nothing}`,
      place,
    );
  }

  for (const event of ['active', 'daily', 'lang', 'update'] as const) u2.on(event, draw);
  return {};
};
