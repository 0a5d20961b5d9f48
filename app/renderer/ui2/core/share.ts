import { ask } from '../../kit/ask';
import type { U2 } from '../u2';

/** Where no other program takes the text, it is there to be pasted. */
export async function share({ api, copyText, toast, tr }: U2, text: string): Promise<void> {
  const answer = await ask(() => api.shareText(text));
  if (answer?.ok) return;
  if (await copyText(text)) toast(tr('Скопировано — вставьте куда нужно'));
  else toast(tr('Не получилось'), null, 'err');
}
