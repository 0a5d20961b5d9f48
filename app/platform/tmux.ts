import type { Run } from './contract';

const TIMEOUT_MS = 800;

/** What runs inside terminals whose window titles don't say. `program` is the multiplexer, or none when not installed. */
export function createTmux(run: Run, program: () => string | null) {
  async function clients(format: string): Promise<string[]> {
    const cmd = program();
    if (!cmd) return [];
    const { ok, stdout } = await run(cmd, ['list-clients', '-F', format], { timeoutMs: TIMEOUT_MS });
    const lines = ok ? stdout.split('\n') : [];
    return lines.map((line) => line.trim()).filter(Boolean);
  }

  return {
    /** The command in the pane that took input last, if that was within so many seconds. */
    async tmuxActiveCommand(withinS = 20): Promise<string | null> {
      const lines = await clients('#{client_activity} #{pane_current_command}');
      const [latest] = lines
        .flatMap((line) => {
          const [, at, command] = /^(\d+) (\S+)$/.exec(line) ?? [];
          return command ? [{ at: Number(at), command }] : [];
        })
        .sort((a, b) => b.at - a.at);
      return latest && Date.now() / 1000 - latest.at <= withinS ? latest.command : null;
    },
    tmuxClientCommands: () => clients('#{pane_current_command}'),
  };
}
