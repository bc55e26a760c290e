import { CONTEXT_OVERFLOW } from '@marnu/maker-shared/contextOverflow'

/** Agents make room when they hear it in their own words. */
export const isContextOverflow = (text: string): boolean => CONTEXT_OVERFLOW.test(text)
