import { createAnnouncer } from '../kit/announcer';

export interface Notice {
  text: string;
  isError: boolean;
}

export interface Question {
  title: string;
  body: string;
  /** The word on the button that says yes. */
  confirm: string;
}

const NOTICE_MS = 6000;

/** One notice and one question at a time; whoever draws the page listens for them. */
export function createNotices() {
  const changed = createAnnouncer('notices');
  const noticeShown = createAnnouncer<[text: string, isError: boolean]>('notice');
  const questionAsked = createAnnouncer<[question: Question, answer: (yes: boolean) => void]>('question');
  let notice: Notice | null = null;
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  let asked: { question: Question; answer(yes: boolean): void } | null = null;

  return {
    notice: () => notice,
    question: () => asked?.question ?? null,
    /** After each change of the two above. */
    onChange: changed.hear,
    onNotice: noticeShown.hear,
    /** The answer counts for this question alone. */
    onQuestion: questionAsked.hear,

    showNotice(text: string, isError = false) {
      notice = { text, isError };
      clearTimeout(noticeTimer);
      noticeTimer = setTimeout(() => {
        notice = null;
        changed.tell();
      }, NOTICE_MS);
      noticeShown.tell(text, isError);
      changed.tell();
    },

    /** A new question answers the open one "no": its yes was never meant for this one. */
    murvoConfirm(question: Question): Promise<boolean> {
      asked?.answer(false);
      return new Promise((resolve) => {
        const mine = {
          question,
          answer(yes: boolean) {
            if (asked !== mine) return;
            asked = null;
            resolve(yes);
            changed.tell();
          },
        };
        asked = mine;
        questionAsked.tell(question, mine.answer);
        changed.tell();
      });
    },
    answer: (yes: boolean) => asked?.answer(yes),
  };
}
