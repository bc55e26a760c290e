import { drawModel, type ModelPicture, type ModelSight } from './drawModel'
import { type Model, readGlb } from './readGlb'

let model: Model | undefined

/** Gets the file once, then how it is to be seen. Answers null when it can't be read. */
addEventListener('message', ({ data }: MessageEvent<ArrayBuffer | ModelSight>) => {
  try {
    if (data instanceof ArrayBuffer) model = readGlb(data)
    else if (model) {
      const picture: ModelPicture = drawModel(model, data)
      postMessage(picture, { transfer: [picture.colors.buffer] })
    }
  } catch {
    postMessage(null)
  }
})
