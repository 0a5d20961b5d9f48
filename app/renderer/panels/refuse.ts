import type { TextKey } from '../../texts';
import type { Engine } from '../engine/engine';
import { reasonOf } from '../kit/reason';

const SIGNED_OUT = 401;

/** Says why something did not work. Who is signed out sees that anyway. */
export function refuse(
  { language, showNotice }: Pick<Engine, 'language' | 'showNotice'>,
  answer: { status?: number; message?: string } | null,
  otherwise: TextKey,
): void {
  if (answer?.status !== SIGNED_OUT) showNotice(reasonOf(answer, language.text(otherwise)), true);
}
