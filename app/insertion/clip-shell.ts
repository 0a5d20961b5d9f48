import type { Clipboard, ClipboardContent } from '../shell/contract';
import { FORMS, HINT } from './clip-forms';

export type ShellReader = ReturnType<typeof createShellReader>;

/** The desktop shell's own reads, which wait for the clipboard's owner. */
export function createShellReader({ formats, read, readText }: Pick<Clipboard, 'formats' | 'read' | 'readText'>) {
  return {
    readText,

    /** Empty for what a password manager has marked as secret. */
    async readForHistory(): Promise<string> {
      const isMarked = (await formats()).includes(HINT);
      return isMarked && Buffer.from(await read(HINT)).toString() === 'secret' ? '' : readText();
    },

    /** Null: nothing is there. */
    async readWhole(): Promise<ClipboardContent | null> {
      const offered = await formats();
      if (offered.length === 0) return null;
      const kept = [HINT, ...FORMS].filter((form) => offered.includes(form));
      const [text, ...forms] = await Promise.all([readText(), ...kept.map(async (form) => [form, await read(form)])]);
      return { ...(text && { text }), formats: Object.fromEntries(forms) };
    },
  };
}
