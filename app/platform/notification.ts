import { connect } from './dbus-lite';

const ANSWER_MS = 1000;
const URGENT = { sig: 'y', value: 2 };

/** By the desktop, for what has to be said while there is no window. */
export async function notify(title: string, text: string): Promise<void> {
  const iface = 'org.freedesktop.Notifications';
  const bus = await connect({ timeoutMs: ANSWER_MS });
  // Some desktops read the text as markup.
  const body = ['Murvo', 0, 'murvo', title, text.replace(/[<&]/g, ' '), [], { urgency: URGENT }, -1];
  const path = '/org/freedesktop/Notifications';
  const message = { destination: iface, path, iface, member: 'Notify', signature: 'susssasa{sv}i', body };
  await bus.call(message, ANSWER_MS).finally(bus.close);
}
