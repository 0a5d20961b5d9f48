import { appendFileSync } from 'node:fs';

export interface Mail {
  to: string;
  subject: string;
  code: string;
  at: string;
}

export interface Mailbox {
  mails: Mail[];
  send(to: string, subject: string, code: string): void;
}

/** Letters are kept here instead of sent; with a file they can be read there by the file's owner alone. */
export function createMailbox(file?: string): Mailbox {
  const mails: Mail[] = [];
  return {
    mails,
    send(to, subject, code) {
      const mail = { to, subject, code, at: new Date().toISOString() };
      mails.push(mail);
      if (file) appendFileSync(file, `${mail.at} to ${to}: ${subject}: ${code}\n`, { mode: 0o600 });
    },
  };
}
