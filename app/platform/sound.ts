import { spawn } from 'node:child_process';

/** Starts a player and forgets it: the cue may outlast the call, even the program. */
export function startPlayer(cmd: string, args: readonly string[], failed: (reason: string) => void): void {
  const child = spawn(cmd, args, { detached: true, stdio: 'ignore', windowsHide: true });
  child.on('error', (error) => failed(error.message));
  child.unref();
}
