import { orFailure, type Session } from './session';
import { until } from './until';

export async function startBus(session: Session): Promise<void> {
  const address = `unix:path=${session.environment.XDG_RUNTIME_DIR}/bus`;
  session.environment.DBUS_SESSION_BUS_ADDRESS = address;
  const bus = session.start('bus', 'dbus-daemon', ['--session', '--nofork', '--nopidfile', `--address=${address}`]);
  await orFailure(
    bus,
    until('the session bus', () => busHasName(session, 'org.freedesktop.DBus')),
  );
}

export async function busHasName(session: Session, name: string): Promise<boolean> {
  const question = ['org.freedesktop.DBus.NameHasOwner', `string:${name}`];
  const bus = ['--session', '--print-reply=literal', '--dest=org.freedesktop.DBus', '/org/freedesktop/DBus'];
  return (await session.run('dbus-send', [...bus, ...question])).includes('true');
}
