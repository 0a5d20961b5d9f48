import { isRecord } from '../core/records';
import { connect } from './dbus-lite';
import { isList, type Value } from './dbus-lite-wire';

const ANSWER_MS = 200;
const ACTIVE = 1 << 1;
const ACCESSIBLE = 'org.a11y.atspi.Accessible';

/** The desktop's accessibility bus knows every window of the programs that take part in it. Empty when none has the focus. */
export async function accessibleProgramInFront(): Promise<string> {
  const session = await connect({ timeoutMs: ANSWER_MS });
  const question = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', iface: 'org.a11y.Bus', member: 'GetAddress' };
  const [address] = await session.call(question, ANSWER_MS).finally(session.close);
  const bus = await connect({ address: String(address), timeoutMs: ANSWER_MS });

  const ask = ([destination, path]: readonly string[], member: string) =>
    bus.call({ destination, path, iface: ACCESSIBLE, member }, ANSWER_MS);
  const childrenOf = async (of: readonly string[]) => {
    const [children = []] = await ask(of, 'GetChildren');
    return isList(children) ? children.filter(isList).map((child) => child.map(String)) : [];
  };
  const isActive = async (window: readonly string[]) => {
    const [states = []] = await ask(window, 'GetState');
    return isList(states) && (Number(states[0]) & ACTIVE) !== 0;
  };
  /** One that hangs must not keep the others' answers back. */
  const nameIfInFront = async (program: readonly string[]) => {
    const windows = await childrenOf(program);
    const active = await Promise.all(windows.map((window) => isActive(window).catch(() => false)));
    if (!active.includes(true)) throw new Error('another one');
    const [destination, path] = program;
    const property = { iface: 'org.freedesktop.DBus.Properties', member: 'Get', signature: 'ss' };
    const [name] = await bus.call({ destination, path, ...property, body: [ACCESSIBLE, 'Name'] }, ANSWER_MS);
    return textOf(name);
  };

  try {
    const programs = await childrenOf(['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root']);
    return await Promise.any(programs.map(nameIfInFront)).catch(() => '');
  } finally {
    bus.close();
  }
}

const textOf = (value: Value | undefined) => (isRecord(value) && typeof value.value === 'string' ? value.value : '');
