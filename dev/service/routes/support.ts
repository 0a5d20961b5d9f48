/*
 * Keeps a support chat on the account, with the bytes of attached files in blobs. Text posts and
 * uploads both go through add and then answerOnce, so the fixed reply lands after the first
 * message. Reading the messages records how many replies were seen, and the unread count is the
 * difference. Attachments are served whole or as a byte range.
 */
import type { Service } from '../context';
import { formBody, formFile, formText, invalid, jsonBody, Refusal, textField } from '../input';
import { type Account, newId, type SupportMessage } from '../state';

const TEXT_LIMIT = 4000;
const MEBIBYTE = 1024 * 1024;
const TYPES = [
  'image/jpeg',
  'image/png',
  'image/gif',
  'image/webp',
  'image/heic',
  'image/heif',
  'video/mp4',
  'video/quicktime',
  'video/webm',
];
const BOT = 'This Murvo service runs on your own computer, so nobody but you reads this chat. It keeps what you write.';

/**
 * The given fields are spread last and so override the defaults. An upload uses this to give its
 * message the same id as its blob.
 */
function add(account: Account, message: Partial<SupportMessage>): SupportMessage {
  const created_at = new Date().toISOString();
  const added: SupportMessage = { id: newId(), sender: 'user', is_bot: false, text: '', created_at, ...message };
  account.support.push(added);
  return added;
}

/** One honest answer to the first message; the rest of the chat is the person's own. */
function answerOnce(account: Account) {
  // The stored messages themselves tell whether the reply was given, so no separate flag is
  // needed. Callers add the person's message first, or the reply would stand above it.
  if (!account.support.some(({ is_bot }) => is_bot)) add(account, { sender: 'support', is_bot: true, text: BOT });
}

/** The first and last byte of "bytes=a-b", or none when the whole is wanted. */
function readRange(header: string | undefined, size: number): [number, number] | undefined {
  const found = /^bytes=(\d*)-(\d*)$/.exec(header ?? '');
  // Anything but a single range, such as a list of ranges or a bare "bytes=-", is ignored and the
  // whole file is sent.
  if (!found || (!found[1] && !found[2])) return undefined;
  // With only a second number, it counts bytes from the end: "bytes=-500" of 2000 gives 1500 to
  // 1999. A count larger than the file starts at 0.
  const first = found[1] ? Number(found[1]) : Math.max(0, size - Number(found[2]));
  // An end past the file is pulled back: "bytes=100-9999" of 2000 gives 100 to 1999.
  const last = found[1] && found[2] ? Math.min(Number(found[2]), size - 1) : size - 1;
  // A start at or past the end is caught here too: "bytes=2000-" of 2000 gives 2000 and 1999.
  if (first > last) throw new Refusal(416, 'This part does not exist.');
  return [first, last];
}

export function supportRoutes({ app, blobs, changed }: Service) {
  const replies = (account: Account) => account.support.filter(({ sender }) => sender !== 'user').length;

  app.get('/v1/support/messages', (c) => {
    const account = c.get('account');
    account.support_seen = replies(account);
    changed();
    return c.json({ messages: account.support });
  });

  app.post('/v1/support/messages', (c) => {
    const account = c.get('account');
    const text = textField(jsonBody(c), 'text', TEXT_LIMIT).trim();
    if (!text) throw invalid('text', 'must not be empty');
    const message = add(account, { text });
    answerOnce(account);
    changed();
    return c.json(message, 201);
  });

  app.get('/v1/support/unread', (c) => {
    const account = c.get('account');
    return c.json({ unread: replies(account) - account.support_seen });
  });

  app.post('/v1/support/attachments', async (c) => {
    const account = c.get('account');
    const form = formBody(c);
    const { bytes, name, type } = await formFile(form, 'file');
    if (!TYPES.includes(type)) throw new Refusal(415, 'Only photos and videos can be attached.');
    const limit = (type.startsWith('video/') ? 100 : 25) * MEBIBYTE;
    if (bytes.length > limit) throw new Refusal(413, `This file is too large: at most ${limit / MEBIBYTE} MiB.`);
    if (bytes.length === 0) throw invalid('file', 'is empty');
    const id = newId();
    // The bytes are stored before the message is added, so a failed put leaves no message pointing
    // at nothing.
    await blobs.put(id, bytes);
    const message = add(account, {
      id,
      text: (formText(form, 'text') ?? '').slice(0, TEXT_LIMIT),
      attachment_url: `/v1/support/attachments/${id}`,
      attachment_mime: type,
      attachment_name: name,
    });
    answerOnce(account);
    changed();
    return c.json(message, 201);
  });

  app.get('/v1/support/attachments/:id', async (c) => {
    // The search covers only this account's messages that have an attachment, so the id of a plain
    // text message ends in a 404.
    const message = c
      .get('account')
      .support.find(({ id, attachment_url }) => attachment_url && id === c.req.param('id'));
    const bytes = message && (await blobs.get(message.id));
    if (!bytes) throw new Refusal(404, 'This attachment does not exist.');
    const range = readRange(c.req.header('range'), bytes.length);
    const [first, last] = range ?? [0, bytes.length - 1];
    // last is inclusive, as in the range header, while subarray excludes its end; hence the + 1.
    return c.body(new Uint8Array(bytes.subarray(first, last + 1)), range ? 206 : 200, {
      'content-type': message.attachment_mime ?? 'application/octet-stream',
      'accept-ranges': 'bytes',
      ...(range ? { 'content-range': `bytes ${first}-${last}/${bytes.length}` } : {}),
    });
  });
}
