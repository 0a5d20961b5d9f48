import { joinPlainHome } from '../../plain/home';

/** The modules of the home, in the order they join. */
export const HOME = [joinPlainHome] as const;
