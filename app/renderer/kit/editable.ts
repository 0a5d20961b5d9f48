import { noChange } from 'lit-html';
import { Directive, directive, type ElementPart } from 'lit-html/directive.js';

/**
 * The text of an element that a person can edit: `<div contenteditable="plaintext-only" ${editable(text)}>`. As long as it is
 * what they typed, a drawing leaves it alone, with its caret and the blanks at its end.
 */
export const editable = directive(
  class extends Directive {
    render(_text: string) {
      return noChange;
    }
    override update({ element }: ElementPart, [text]: [text: string]) {
      if (element.textContent?.trim() !== text.trim()) element.textContent = text;
      return noChange;
    }
  },
);
