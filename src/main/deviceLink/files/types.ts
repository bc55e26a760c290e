import type { Caller } from '../../foundation/router'

/** The device that asks for parts of files, or brings them. */
export type PartCaller = Pick<Extract<Caller, { kind: 'device' }>, 'deviceId' | 'shutOut'>
