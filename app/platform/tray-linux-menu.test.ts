import { expect, it } from 'vitest';
import type { MenuItem } from '../shell/contract';
import { marshal } from './dbus-lite-wire';
import { menuModel } from './tray-linux-menu';

const text = (value: string) => ({ sig: 's', value });
const separator: MenuItem = { type: 'separator' };
const item = (id: string, more: MenuItem = {}): MenuItem => ({ id, label: id, ...more });
const nothing = { updated: [], removed: [], layout: false };

function model(...template: MenuItem[]) {
  const menu = menuModel();
  menu.set(template);
  return menu;
}

it('tells an item with all it needs to know', () => {
  const menu = model(item('a', { label: 'A_1' }), separator, item('b', { type: 'checkbox', checked: true }));
  const child = (value: unknown) => ({ sig: '(ia{sv}av)', value });
  expect([menu.revision(), menu.layout(0, -1, [])]).toEqual([
    2,
    [
      0,
      [['children-display', text('submenu')]],
      [
        child([1, [['label', text('A__1')]], []]),
        child([2, [['type', text('separator')]], []]),
        child([
          3,
          [
            ['label', text('b')],
            ['toggle-type', text('checkmark')],
            ['toggle-state', { sig: 'i', value: 1 }],
          ],
          [],
        ]),
      ],
    ],
  ]);
  expect(() => marshal('(ia{sv}av)', [menu.layout(0, -1, [])])).not.toThrow();
});

it('gives as many levels and properties as were asked for', () => {
  const menu = model(item('a', { enabled: false, submenu: [item('b')] }), separator);
  expect(menu.layout(0, 0, [])?.[2]).toEqual([]);
  expect(menu.layout(0, 1, ['label'])).toEqual([
    0,
    [],
    [
      { sig: '(ia{sv}av)', value: [1, [['label', text('a')]], []] },
      { sig: '(ia{sv}av)', value: [3, [], []] },
    ],
  ]);
  expect(menu.layout(9, -1, [])).toBeUndefined();
  expect(menu.group([3, 9, 2], ['label'])).toEqual([
    [3, []],
    [2, [['label', text('b')]]],
  ]);
  expect(menu.group([], []).map((entry) => Array.isArray(entry) && entry[0])).toEqual([0, 1, 2, 3]);
});

it('tells changed items by their properties alone', () => {
  const tone = (picked: string) => ['x', 'y'].map((id) => item(id, { type: 'radio', checked: id === picked }));
  const menu = model(...tone('x'), item('z', { visible: false }));
  expect(menu.set([...tone('y'), item('z', { label: 'new' })])).toEqual({
    updated: [
      [1, [['toggle-state', { sig: 'i', value: 0 }]]],
      [2, [['toggle-state', { sig: 'i', value: 1 }]]],
      [3, [['label', text('new')]]],
    ],
    removed: [[3, ['visible']]],
    layout: false,
  });
  expect(menu.revision()).toBe(2);
});

it('keeps the number of an item while it is away, and follows new actions silently', () => {
  const click = () => {};
  const [open, quit] = [item('open'), item('quit')];
  const menu = model(open, separator, quit);
  expect(menu.set([open, separator, { ...quit, click }])).toEqual(nothing);
  expect(menu.item(3)?.click).toBe(click);
  expect(menu.set([quit, item('other')])).toEqual({ ...nothing, layout: true });
  expect(menu.set([quit, open, separator, item('other')])).toEqual({ ...nothing, layout: true });
  expect([...menu.group([], ['none'])].map((entry) => Array.isArray(entry) && entry[0])).toEqual([0, 3, 1, 2, 4]);
  expect(menu.revision()).toBe(4);
});

it('tells items apart by the whole path of their names', () => {
  const menu = model(item('a', { submenu: [item('a'), item('a'), item('item 1')] }), { label: 'unnamed' });
  expect(menu.count()).toBe(4);
  expect(menu.layout(1, 1, ['none'])?.[2]).toHaveLength(2);
});
