import os from 'node:os'
import type { EncodedImage, ImageCodec, TierSpec } from '@marnu/model-bridges/images/codec'
import type { Helper, Shell } from '../../shell/types'
import type { Logger } from '../foundation/types'
import { CODEC_IDLE_MS, ENCODING_LIMIT_MS } from './limits'

export interface CodecRequest {
  readonly id: number
  /** Without one it only asks whether there is a library for this computer. */
  readonly job?: { readonly data: Uint8Array; readonly spec: TierSpec }
}

export interface CodecReply {
  readonly id: number
  readonly isAvailable: boolean
  readonly image: EncodedImage | undefined
}

/** Nothing where the image library has no build for this computer. */
export type LoadCodec = () => Promise<ImageCodec | undefined>

interface PictureCodecOptions {
  readonly startHelper: Shell['startHelper']
  readonly log: Pick<Logger, 'warn'>
  readonly limitMs?: number
}

const PASSED_VARIABLES = ['PATH', 'SystemRoot', 'WINDIR', 'TMPDIR', 'TEMP', 'TMP']

/**
 * Makes pictures smaller in a process of its own, which ends when nobody needs it any more. A picture that breaks the
 * library, or takes all its time and memory, takes nothing else with it.
 */
export function createPictureCodec({ startHelper, log, limitMs = ENCODING_LIMIT_MS }: PictureCodecOptions): LoadCodec {
  let running: Helper | undefined
  let idle: NodeJS.Timeout | undefined
  let last: Promise<unknown> = Promise.resolve()
  let count = 0

  function start(): Helper {
    const env = PASSED_VARIABLES.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : []))
    const helper = startHelper('pictures', {
      serviceName: 'marnu-pictures',
      workingDir: os.tmpdir(),
      env: Object.fromEntries(env),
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

  async function ask(job?: CodecRequest['job']): Promise<CodecReply | undefined> {
    clearTimeout(idle)
    const id = ++count
    const stops: (() => void)[] = []
    try {
      running ??= start()
      const helper = running
      return await new Promise<CodecReply>((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error('it took too long')), limitMs)
        stops.push(
          () => clearTimeout(timer),
          helper.on('exit', () => reject(new Error('the process ended'))),
          helper.on('message', (message) => {
            const reply = message as CodecReply
            if (reply.id === id) resolve(reply)
          }),
        )
        const request: CodecRequest = { id, ...(job && { job }) }
        helper.send(request)
      })
    } catch (error) {
      log.warn('a picture could not be made smaller', { error })
      end()
      return undefined
    } finally {
      for (const stop of stops) stop()
      idle = setTimeout(end, CODEC_IDLE_MS).unref()
    }
  }

  /** Several large pictures would fill the memory together, and the process ends when none is left to wait for. */
  function askInTurn(job?: CodecRequest['job']): Promise<CodecReply | undefined> {
    const reply = last.then(() => ask(job))
    last = reply
    return reply
  }

  const codec: ImageCodec = {
    async encode(data, spec) {
      const image = (await askInTurn({ data, spec }))?.image
      return image && { ...image, data: Buffer.from(image.data) }
    },
  }
  let isAvailable: boolean | undefined
  return async () => {
    isAvailable ??= (await askInTurn())?.isAvailable
    return isAvailable === false ? undefined : codec
  }
}
