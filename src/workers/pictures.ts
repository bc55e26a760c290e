import { loadImageCodec } from '@marnu/model-bridges/images/codec'
import type { CodecReply, CodecRequest } from '../main/media/pictureCodec'

const loading = loadImageCodec()

process.on('message', async ({ id, job }: CodecRequest) => {
  const codec = await loading
  const image = job && (await codec?.encode(Buffer.from(job.data), job.spec))
  const reply: CodecReply = { id, isAvailable: codec !== undefined, image }
  process.send?.(reply)
})
process.on('disconnect', () => process.exit())
