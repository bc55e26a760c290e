/*
 * Serves picture requests from the parent process. One request may ask for an encoding, visible
 * bounds and an icon, which are made in turn and sent back in a single reply under its id.
 */
import { loadImageCodec } from '@marnu/model-bridges/images/codec'
import type { CodecReply, CodecRequest } from '../main/media/pictureCodec'
import { makeSquareIcon } from '../main/media/squareIcon'
import { findVisibleBounds } from '../main/media/visibleBounds'

const loading = loadImageCodec()

process.on('message', async ({ id, job, boundsOf, iconOf }: CodecRequest) => {
  // Loading starts once for the whole process, and early messages wait here. Without a codec the
  // reply still goes out, with isAvailable false.
  const codec = await loading
  const image = job && (await codec?.encode(Buffer.from(job.data), job.spec))
  const bounds = boundsOf && codec && (await findVisibleBounds(boundsOf).catch(() => undefined)) // no picture
  const icon = iconOf && codec && (await makeSquareIcon(iconOf).catch(() => undefined)) // no picture
  const reply: CodecReply = { id, isAvailable: codec !== undefined, image, bounds, icon }
  process.send?.(reply)
})
process.on('disconnect', () => process.exit())
