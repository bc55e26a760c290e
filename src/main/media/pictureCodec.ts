import os from 'node:os'
import type { VisibleBounds } from '@marnu/maker-shared/themeBrand'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { EncodedImage, ImageCodec, TierSpec } from '@marnu/model-bridges/images/codec'
import type { Helper, Shell } from '../../shell/types'
import { helperEnvironment } from '../foundation/helperEnvironment'
import { createStops } from '../foundation/stops'
import type { Logger } from '../foundation/types'
import { CODEC_IDLE_MS, ENCODING_LIMIT_MS } from './limits'

export interface CodecRequest {
  readonly id: number
  /** Without one it only asks whether there is a library for this computer. */
  readonly job?: { readonly data: Uint8Array; readonly spec: TierSpec }
  readonly boundsOf?: Uint8Array
  readonly iconOf?: Uint8Array
}

export interface CodecReply {
  readonly id: number
  readonly isAvailable: boolean
  readonly image: EncodedImage | undefined
  readonly bounds: VisibleBounds | undefined
  readonly icon: Uint8Array | undefined
}

interface PictureCodec extends ImageCodec {
  findVisibleBounds(picture: Uint8Array): Promise<VisibleBounds | undefined>
  /** A small square PNG of it; nothing for data that is no image. */
  makeSquareIcon(picture: Uint8Array): Promise<Uint8Array | undefined>
}

/** Nothing where the image library has no build for this computer. */
export type LoadCodec = () => Promise<ImageCodec | undefined>

interface PictureCodecOptions {
  readonly startHelper: Shell['startHelper']
  readonly log: Pick<Logger, 'warn'>
  readonly limitMs?: number
}

/**
 * Makes pictures smaller, or measures them, in a process of its own, which ends when nobody needs it any more. A picture that breaks the
 * library, or takes all its time and memory, takes nothing else with it.
 */
export function createPictureCodec({ startHelper, log, limitMs = ENCODING_LIMIT_MS }: PictureCodecOptions) {
  let running: Helper | undefined
  let idle: NodeJS.Timeout | undefined
  /** Several large pictures would fill the memory together, and the process ends when none is left to wait for. */
  const inTurn = createWorkQueue()
  let count = 0

  function start(): Helper {
    const helper = startHelper('pictures', {
      serviceName: 'marnu-pictures',
      workingDir: os.tmpdir(),
      env: helperEnvironment(),
    })
    helper.on('exit', () => {
      if (running === helper) running = undefined
    })
    return helper
  }

  function end(): void {
    running?.kill()
    running = undefined
  }

  async function ask(wish: Omit<CodecRequest, 'id'> = {}): Promise<CodecReply | undefined> {
    clearTimeout(idle)
    const id = ++count
    const stops = createStops()
    try {
      running ??= start()
      const helper = running
      return await new Promise<CodecReply>((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error('it took too long')), limitMs)
        stops.add(
          () => clearTimeout(timer),
          helper.on('exit', () => reject(new Error('the process ended'))),
          helper.on('message', (message) => {
            const reply = message as CodecReply
            if (reply.id === id) resolve(reply)
          }),
        )
        const request: CodecRequest = { id, ...wish }
        helper.send(request)
      })
    } catch (error) {
      log.warn('a picture could not be worked on', { error })
      end()
      return undefined
    } finally {
      stops.dispose()
      idle = setTimeout(end, CODEC_IDLE_MS).unref()
    }
  }

  const codec: PictureCodec = {
    async encode(data, spec) {
      const image = (await inTurn(() => ask({ job: { data, spec } })))?.image
      return image && { ...image, data: Buffer.from(image.data) }
    },
    findVisibleBounds: async (boundsOf) => (await inTurn(() => ask({ boundsOf })))?.bounds,
    makeSquareIcon: async (iconOf) => (await inTurn(() => ask({ iconOf })))?.icon,
  }
  let isAvailable: boolean | undefined
  return async (): Promise<PictureCodec | undefined> => {
    isAvailable ??= (await inTurn(() => ask()))?.isAvailable
    return isAvailable === false ? undefined : codec
  }
}
