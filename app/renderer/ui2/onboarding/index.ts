import { joinPlainSignIn } from '../../plain/sign-in';

/** The modules of the first launch, in the order they join. */
export const ONBOARDING = [joinPlainSignIn] as const;
