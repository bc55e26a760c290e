/** Twice what a tab shows, for sharp screens. */
const SIZE_PX = 32

/** A site's icon, drawn anew: nothing of the file itself gets to the app's own windows. */
export async function drawIcon(base64: string, type: string): Promise<string> {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  const picture = await open(new Blob([bytes], { type }))
  const canvas = new OffscreenCanvas(SIZE_PX, SIZE_PX)
  canvas.getContext('2d')?.drawImage(picture, 0, 0, SIZE_PX, SIZE_PX)
  const drawn = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  return `data:image/png;base64,${btoa(Array.from(drawn, (byte) => String.fromCharCode(byte)).join(''))}`
}

async function open(file: Blob): Promise<CanvasImageSource> {
  if (!file.type.includes('svg')) return createImageBitmap(file)
  const image = new Image()
  image.src = URL.createObjectURL(file)
  await image.decode().finally(() => URL.revokeObjectURL(image.src))
  return image
}
