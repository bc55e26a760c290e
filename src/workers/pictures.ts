import { loadImageCodec } from '@marnu/model-bridges/images/codec'
import type { CodecReply, CodecRequest } from '../main/media/pictureCodec'
import { findVisibleBounds } from '../main/media/visibleBounds'

const loading = loadImageCodec()

process.on('message', async ({ id, job, boundsOf }: CodecRequest) => {
  const codec = await loading
  const image = job && (await codec?.encode(Buffer.from(job.data), job.spec))
  const bounds = boundsOf && codec && (await findVisibleBounds(boundsOf).catch(() => undefined)) // no picture
  const reply: CodecReply = { id, isAvailable: codec !== undefined, image, bounds }
  process.send?.(reply)
})
process.on('disconnect', () => process.exit())
