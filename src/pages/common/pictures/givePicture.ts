import { fileNameFrom } from '@marnu/maker-shared/paths'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { tellFailure } from '../tellFailure'
import { toBlob } from './renderNodeToPng'

/** Puts a picture on the clipboard and says so. */
export const copyPicture = (read: () => Promise<Blob>): Promise<void> =>
  tellFailure(async () => {
    await hostBridge.pictures.copy(await bytesOf(await toPng(await read())))
    notices.success(translate('media.picture.copied'))
  })

/** Asks where the picture is to be saved. */
export const savePicture = (read: () => Promise<Blob>, name: string): Promise<void> =>
  tellFailure(async () => {
    const picture = await read()
    const isSaved = await hostBridge.pictures.save({
      name: fileNameOf(name, picture.type),
      data: await bytesOf(picture),
    })
    if (isSaved) notices.success(translate('media.picture.saved'))
  })

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())

/** The clipboards of all systems take this one. */
async function toPng(picture: Blob): Promise<Blob> {
  if (picture.type === 'image/png') return picture
  const address = URL.createObjectURL(picture)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const canvas = document.createElement('canvas')
    canvas.width = image.naturalWidth
    canvas.height = image.naturalHeight
    canvas.getContext('2d')?.drawImage(image, 0, 0)
    return await toBlob(canvas, 'image/png')
  } finally {
    URL.revokeObjectURL(address)
  }
}

const ENDINGS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
}

/** The name as it is when it says what the file holds; otherwise with the ending for it. */
export function fileNameOf(name: string, type: string): string {
  const ending = ENDINGS[type] ?? 'png'
  const clean = fileNameFrom(name, 120) || 'image'
  return /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i.test(clean) ? clean : `${clean}.${ending}`
}
