import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'

/** Services give their address with or without the version at its end. */
export const withoutVersion = (address: string): string => withoutTrailingSlashes(address).replace(/\/v1$/, '')

/** What every agent's way of asking can be appended to. */
export const withVersion = (address: string): string => `${withoutVersion(address)}/v1`
