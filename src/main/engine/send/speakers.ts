import type { Speaker } from '@marnu/maker-shared/authority'
import type { Caller } from '../../foundation/router'

const SPEAKERS = { window: 'user', device: 'user', guest: 'guest' } as const satisfies Readonly<
  Record<Caller['kind'], Speaker>
>

/** Who speaks, by the way on which a request comes in. What it says of itself doesn't count. */
export const speakerOf = ({ kind }: Caller) => SPEAKERS[kind]
