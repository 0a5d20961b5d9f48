import type { Person, Profession, Role } from '../../shared/words';
import type { Dictionary } from './dictionary';
import type { People, Roles } from './directory';
import { createKeptHere, type KeptHerePorts } from './kept-here';
import type { Professions } from './professions';
import type { Profile } from './profile';

export interface WordsPorts extends KeptHerePorts {
  dictionary: Dictionary;
  profile: Profile;
  people: People;
  roles: Roles;
  professions: Professions;
}

export type Words = ReturnType<typeof createWords>;

/** The words as the service had them last, for the next start. */
interface Snapshot {
  dict: readonly string[];
  banned: readonly string[];
  about: string;
  people: readonly Person[];
  roles: readonly Role[];
  trades: readonly Profession[];
}

/**
 * All five lists of words in one go. `loadWords()` on arriving at their screen, and once before: whatever an earlier run knew is
 * there at once, and the service's answers replace it list by list.
 */
export function createWords({ dictionary, profile, people, roles, professions, ...ports }: WordsPorts) {
  const lists = [
    { isRead: dictionary.isRead, read: dictionary.loadDictionary },
    { isRead: profile.isRead, read: profile.loadProfile },
    { isRead: people.isRead, read: people.load },
    { isRead: roles.isRead, read: roles.load },
    { isRead: professions.isRead, read: professions.loadProfessions },
  ];

  function restore(kept: Partial<Snapshot>) {
    dictionary.restore(kept.dict ?? []);
    profile.restore({ about: kept.about ?? '', banned_words: [...(kept.banned ?? [])] });
    people.restore(kept.people ?? []);
    roles.restore(kept.roles ?? []);
    if (kept.trades?.length) professions.restore([...kept.trades]);
  }

  function snapshot(): Snapshot {
    const { about, banned_words: banned } = profile.kept();
    return {
      dict: dictionary.kept(),
      banned,
      about,
      people: people.kept(),
      roles: roles.kept(),
      trades: professions.kept().options,
    };
  }

  async function load(wanted: typeof lists): Promise<void> {
    if (wanted.length === 0) return;
    // The answers belong to whoever is signed in now.
    const email = ports.email();
    const lastRun = createKeptHere<Partial<Snapshot> | null>('words', null, { ...ports, email: () => email });
    const kept = lastRun.read();
    if (kept) restore(kept);
    await Promise.all(wanted.map(({ read }) => read()));
    if (dictionary.isKnown() || profile.isKnown()) lastRun.write(snapshot());
  }

  return {
    loadWords: () => load(lists),
    /** Only what the service has not told in this run. */
    loadOnce: () => load(lists.filter(({ isRead }) => !isRead())),
  };
}
