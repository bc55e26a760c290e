import { localModelName } from '@marnu/model-providers/localModelName'

/** What a model is called while it is fetched. */
export const pullName = (reference: string): string => localModelName(reference.replace(/-gguf(?=:|$)/i, ''))
