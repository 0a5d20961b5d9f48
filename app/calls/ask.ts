/** For questions in the middle of a call: one that fails must not end it. */
export function ask<Answer>(question: (() => Answer) | undefined, otherwise: Answer): Answer {
  try {
    return question?.() ?? otherwise;
  } catch {
    return otherwise;
  }
}
