import { joinOnboarding } from './onboarding';

/** The modules of the first launch, in the order they join. */
export const ONBOARDING = [joinOnboarding] as const;
