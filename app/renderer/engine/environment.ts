import type { EnvironmentReport } from '../../shared/environment';
import { createAnnouncer } from '../kit/announcer';

export type Environment = ReturnType<typeof createEnvironment>;

/** What this computer lets the program do, as it was told last. */
export function createEnvironment() {
  const changed = createAnnouncer('environment');
  let lastEnv: EnvironmentReport | null = null;
  let grantNeedsRestart = false;

  return {
    lastEnv: () => lastEnv,
    /** The permission is there, but this process can use it only after a restart. */
    grantNeedsRestart: () => grantNeedsRestart,
    onChange: changed.hear,

    setEnvironment(report: EnvironmentReport | null | undefined) {
      if (!report) return;
      lastEnv = report;
      changed.tell();
    },
    setGrant({ granted, needsRestart }: { granted: boolean; needsRestart: boolean }) {
      grantNeedsRestart = needsRestart === true;
      if (lastEnv) lastEnv = { ...lastEnv, grantGranted: granted === true };
      changed.tell();
    },
  };
}
