const TEXT_INPUTS = ['text', 'search'];

/** False: the caret has gone on. */
export type PutText = (text: string) => boolean;

/** For the text field that has the caret now. */
export function textAtCaret(): PutText | null {
  const field = document.activeElement;
  const isLine = field instanceof HTMLInputElement && TEXT_INPUTS.includes(field.type);
  if (!isLine && !(field instanceof HTMLTextAreaElement)) return null;
  if (field.readOnly || field.disabled) return null;
  return (text) => {
    // A field that was left may belong to another note by now.
    if (document.activeElement !== field) return false;
    const isBehindWord = /\S$/.test(field.value.slice(0, field.selectionStart ?? 0));
    // Nothing else can be undone by the person.
    return document.execCommand('insertText', false, isBehindWord ? ` ${text}` : text);
  };
}
