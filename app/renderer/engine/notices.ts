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

export type Notices = ReturnType<typeof createNotices>;

const NOTICE_MS = 6000;

/** One notice and one question at a time; whoever draws the page listens for their changes. */
export function createNotices() {
  const changed = createAnnouncer('notices');
  let notice: Notice | null = null;
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  let asked: { question: Question; answer(yes: boolean): void } | null = null;

  function answer(yes: boolean) {
    const open = asked;
    asked = null;
    open?.answer(yes);
    changed.tell();
  }

  return {
    notice: () => notice,
    question: () => asked?.question ?? null,
    onChange: changed.hear,

    showNotice(text: string, isError?: boolean) {
      notice = { text, isError: isError === true };
      clearTimeout(noticeTimer);
      noticeTimer = setTimeout(() => {
        notice = null;
        changed.tell();
      }, NOTICE_MS);
      changed.tell();
    },

    /** A new question answers the open one "no": its yes was never meant for this one. */
    murvoConfirm(question: Question): Promise<boolean> {
      asked?.answer(false);
      return new Promise((resolve) => {
        asked = { question, answer: resolve };
        changed.tell();
      });
    },
    answer,
  };
}
