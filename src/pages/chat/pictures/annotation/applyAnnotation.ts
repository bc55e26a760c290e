/*
 * Renders strokes into a copy of the picture and stores it as a new image. The result keeps the
 * unmarked source and the strokes beside the drawn file, so a later change starts from the source
 * again.
 */
import { toBlob } from '../../../common/pictures/renderNodeToPng'
import { hostBridge } from '../../../host'
import type { ComposerAttachment } from '../../../stores/composerDrafts'
import { attachmentAddress } from '../attachmentAddress'
import { drawAnnotationStrokes, type Stroke } from './strokes'

/** The attachment with these lines on its picture. They can be changed until it is sent; without any it is as it was. */
export async function applyAnnotation(
  attachment: ComposerAttachment,
  strokes: readonly Stroke[],
): Promise<ComposerAttachment> {
  const { annotation, ...current } = attachment
  // Drawing on the source, not on the last result, keeps removed lines from remaining in the
  // picture.
  const source = annotation?.source ?? current
  // The id stays the same throughout, so the attachment keeps its identity.
  if (!strokes.length) return { ...source, id: attachment.id }
  const type = source.mimeType === 'image/jpeg' ? 'image/jpeg' : 'image/png'
  const drawn = await renderAnnotatedImage(attachmentAddress(source) ?? '', strokes, type)
  const { path, url } = await hostBridge.storeChatImage({ buffer: drawn, mimeType: type })
  // The ending follows the rendered type: photo.webp becomes photo.png.
  const name = source.name.replace(/\.\w+$/, '') + (type === 'image/jpeg' ? '.jpg' : '.png')
  return { id: attachment.id, category: 'image', name, path, url, mimeType: type, annotation: { source, strokes } }
}

async function renderAnnotatedImage(src: string, strokes: readonly Stroke[], type: string): Promise<Uint8Array> {
  const image = new Image()
  image.src = src
  // The natural size and the pixels are needed below, so decoding must finish first.
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = image.naturalWidth
  canvas.height = image.naturalHeight
  const context = canvas.getContext('2d')
  if (!context) throw new Error('canvas unavailable')
  context.drawImage(image, 0, 0)
  drawAnnotationStrokes(context, strokes, canvas.width, canvas.height)
  const blob = await toBlob(canvas, type, 0.92)
  return new Uint8Array(await blob.arrayBuffer())
}
