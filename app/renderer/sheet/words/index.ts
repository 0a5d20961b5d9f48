import type { Person } from '../../../shared/words';
import type { Sheet } from '../sheet';
import { createCanvas } from './canvas';
import { createDictionaryBlock } from './dictionary';
import { createDirectoryBlock } from './directory';
import { createProfessionsBlock } from './professions';
import { createProfileBlocks } from './profile';
import { createRolesBlock } from './roles';
import { createWordPackSheet } from './word-pack';

/** What is always written right and never written, whom the person writes to, and who they are when they write. */
export function createWordsPanel(sheet: Sheet) {
  const { engine, redraw, afterDrawing } = sheet;
  const { people, professions, profile, roles, words } = engine.records;

  const pack = createWordPackSheet(sheet, (trade) => trades.follow(trade));
  const trades = createProfessionsBlock(sheet, pack.openPack);
  const profileBlocks = createProfileBlocks(sheet);
  const peopleBlock = createDirectoryBlock<Person>(sheet, { kind: 'People', entries: people });
  const rolesBlock = createRolesBlock(sheet);

  const canvas = createCanvas(sheet, [
    { id: 'professions', lane: 'side', anchor: 'wdProfLabel', view: trades.view },
    { id: 'words', lane: 'main', isWide: true, anchor: 'wdDictTitle', view: createDictionaryBlock(sheet) },
    { id: 'about', lane: 'side', anchor: 'wdAboutHeader', view: profileBlocks.about },
    { id: 'people', lane: 'main', anchor: 'wdPeopleTitle', view: peopleBlock.view },
    { id: 'banned', lane: 'side', anchor: 'wdBannedHeader', view: profileBlocks.banned },
    { id: 'roles', lane: 'main', anchor: 'wdRolesTitle', view: rolesBlock.view },
  ]);

  async function load() {
    await words.loadWords();
    trades.whenRead();
    redraw();
  }

  let endWatch = () => {};
  engine.panels.whenEntering((panel) => {
    if (panel !== 'words') return;
    afterDrawing(() => {
      endWatch();
      endWatch = canvas.watch();
    });
    load();
  });
  engine.panels.whenLeaving((panel, next) => {
    if (panel !== 'words' || next === 'words') return;
    endWatch();
    pack.close();
  });
  engine.panels.busyWhile('words', () => profile.isAboutChanged() || peopleBlock.isTyped() || rolesBlock.isTyped());
  for (const { onChange } of [people, professions, profile, roles]) onChange(redraw);

  return { view: canvas.view, sheetView: pack.view, closeSheet: pack.close, hasSheet: pack.isOpen };
}
