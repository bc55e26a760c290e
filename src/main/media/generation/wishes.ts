import { createHash } from 'node:crypto'
import { MediaFailure } from './answers'
import type { MediaProtocol, OwnMediaModel } from './mediaModels'
import { imageFields } from './openaiImages'
import type { MediaOrder, MediaWish } from './types'

const MB = 1_000_000

/** How many pictures a service takes with a wish, and how much of them where it says so. */
const PICTURES: Readonly<Record<MediaProtocol, { readonly maxCount: number; readonly maxMb?: number }>> = {
  'openai-images': { maxCount: 16, maxMb: 50 },
  'codex-images': { maxCount: 16, maxMb: 50 },
  'xai-images': { maxCount: 3 },
  'gemini-images': { maxCount: 10, maxMb: 14 },
  'xai-videos': { maxCount: 1 },
}

const invalid = (message: string) => new MediaFailure(message, { code: 'INVALID_ARGS' })

/** Throws for what the service would refuse: nobody is asked to pay for it. */
export function requireMakeable(model: OwnMediaModel, wish: MediaWish): void {
  const { protocol, providerId, supportsEdit, modelId } = model
  const { length } = wish.pictures
  const { maxCount } = PICTURES[protocol]
  if (length && !supportsEdit) throw invalid(`图像来源 ${providerId} 不支持图像编辑,请在设置中选择支持编辑的来源`)
  if (length > maxCount) throw invalid(`当前图像来源最多支持 ${maxCount} 张参考图`)
  assertRefImagesWithinBudget(model, wish)
  if (protocol === 'openai-images' || protocol === 'codex-images') imageFields(modelId, wish)
}

function assertRefImagesWithinBudget({ protocol }: OwnMediaModel, { pictures }: MediaWish): void {
  const { maxMb } = PICTURES[protocol]
  const total = pictures.reduce((sum, { bytes }) => sum + bytes.length, 0)
  if (!maxMb || total <= maxMb * MB) return
  const size = (total / MB).toFixed(1)
  throw invalid(`参考图总大小 ${size}MB 超过单次上限 ${maxMb}MB(本次 ${pictures.length} 张),请换更小的图或减少张数`)
}

/** The same for two orders that would make the same. */
export function keyOf({ sessionId, model, wish, variant }: MediaOrder): string {
  const { pictures, ...words } = wish
  const named = Object.entries(words).filter(([, value]) => value !== undefined)
  const parts = [sessionId, model.id, variant, named.sort(([a], [b]) => (a < b ? -1 : 1)), pictures.map(hashOf)]
  return hashOf({ bytes: JSON.stringify(parts) })
}

const hashOf = ({ bytes }: { readonly bytes: string | Buffer }) => createHash('sha256').update(bytes).digest('hex')
