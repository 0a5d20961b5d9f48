import { createMainHandlers } from '../ipc';
import { mainMessages } from '../ipc/registry';
import type { PageMessages } from '../shell/contract';
import type { Program } from './program';

/** A channel is answered where its subject lives, or else in `ipc`. */
export function joinMessages(made: Omit<Program, 'messages'>): PageMessages {
  const { insertion, dictation, triggers, environment } = made;
  const handlers = createMainHandlers({
    ...made,
    t: made.texts.t,
    recording: dictation.recording,
    warmLocal: dictation.warmLocal,
    ...insertion.forMainWindow,
    forgetClips: insertion.clips.forgetHere,
    rolesChanged: () => made.background('reading the roles for the tray', made.tray.refreshLists),
    appIconImage: made.icons.appIconImage,
    applyPillVisibility: made.pill.applyHudVisibility,
    installUpdate: made.updates.installUpdate,
  });
  return mainMessages(
    {
      ...handlers.requests,
      ...environment.requests,
      ...triggers.requests,
      ...insertion.clips.requests,
      ...dictation.requests,
    },
    { ...handlers.oneWays, ...dictation.oneWays },
    made.logger,
  );
}
