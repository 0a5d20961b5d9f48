import { agentsOff } from '../agents';
import { callsOff } from '../calls';
import { createLocalWords } from '../dictation/local/words';
import { createModels } from '../models/create-models';
import type { AccountParts, Base, Features, Late } from './program';

/** The one place where models, agents and calls join the program. */
export const joinFeatures = (made: Base & AccountParts, late: Late): Features => ({
  models: createModels({ ...made, earChanged: (status) => late().mainWindow.send('local-ear', status) }),
  localWords: createLocalWords(made),
  agents: agentsOff,
  calls: callsOff,
});
