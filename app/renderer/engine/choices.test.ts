import { expect, it } from 'vitest';
import { createChoices, followSettings } from './choices';

it('follows a setting that changed elsewhere and leaves the other choices as they were picked', () => {
  const choices = createChoices();
  const saved: string[] = [];
  choices.onPick((list, value) => saved.push(`${list} ${value}`));
  const before = { defaultTone: 'none', defaultRole: '', sourceLanguage: 'auto' };
  followSettings(choices, before, {});
  choices.setPick('source', 'de');
  followSettings(choices, { ...before, defaultTone: 'warm', defaultRole: 'r1' }, before);
  expect([choices.value('source'), choices.value('tone'), choices.value('role')]).toEqual(['de', 'warm', 'r1']);
  expect(saved).toEqual(['source de']);
});

it('holds a saved role until the roles arrive, and drops one that they no longer have', () => {
  const choices = createChoices();
  choices.restore('role', 'r1');
  expect(choices.isProvisional('role')).toBe(true);
  choices.fill('role', [
    { value: '', label: '' },
    { value: 'r1', label: 'Doctor' },
  ]);
  expect([choices.value('role'), choices.isProvisional('role')]).toEqual(['r1', false]);
  choices.fill('role', [{ value: '', label: '' }]);
  expect(choices.value('role')).toBe('');
});
