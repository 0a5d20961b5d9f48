import { agentsOff } from '../agents';
import { callsOff } from '../calls';
import { cleanerOff, modelsOff } from '../models';
import type { AccountParts, Base, Features, Late } from './program';

/** The one place where models, agents and calls join the program. */
export const joinFeatures: (made: Base & AccountParts, late: Late) => Features = () => ({
  models: modelsOff,
  cleaner: cleanerOff,
  localEar: null,
  agents: agentsOff,
  calls: callsOff,
});
