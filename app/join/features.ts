import { agentsOff } from '../agents';
import { callsOff } from '../calls';
import { createLocalWords } from '../dictation/local/words';
import { modelsOff } from '../models';
import type { AccountParts, Base, Features, Late } from './program';

/** The one place where models, agents and calls join the program. */
export const joinFeatures: (made: Base & AccountParts, late: Late) => Features = (made) => ({
  models: modelsOff,
  localWords: createLocalWords(made),
  agents: agentsOff,
  calls: callsOff,
});
