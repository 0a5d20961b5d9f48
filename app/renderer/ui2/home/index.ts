import { joinDims } from './dims';
import { joinHome } from './home';
import { joinLanguageSheet } from './lang-sheet';
import { joinModels } from './models';
import { joinWaits } from './waits';

export const HOME = [joinDims, joinWaits, joinModels, joinLanguageSheet, joinHome] as const;
