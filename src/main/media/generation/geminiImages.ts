/*
 * Asks Gemini for a picture in a single call and gives back its bytes. The prompt and the pictures
 * shown travel together as parts of one user message. The answer is read as text within a byte
 * limit; then a failed status is put into words, or the first picture is taken out of the JSON. An
 * answer without a picture ends as a MediaFailure whose `told` holds the service's reason where it
 * gave one.
 */
import { isRecord, type JsonRecord, parseJson, recordOf, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { codeOf, MediaFailure, shortWords, toldReason } from './answers'
import { ask, type Connection } from './connection'
import { IMAGE_LIMIT_MS, MAX_IMAGE_ANSWER_BYTES } from './limits'
import type { MediaWish } from './types'

export async function makeGeminiImage(connection: Connection, model: string, wish: MediaWish): Promise<Buffer> {
  const { prompt, pictures, aspectRatio, resolution } = wish
  // 'auto' is left out, and '2k' goes out as '2K'. With nothing set the object stays empty and is
  // not sent.
  const imageConfig = {
    ...(aspectRatio && aspectRatio !== 'auto' && { aspectRatio }),
    ...(resolution && { imageSize: resolution.toUpperCase() }),
  }
  const shown = pictures.map(({ bytes, mimeType }) => ({ inlineData: { mimeType, data: bytes.toString('base64') } }))
  const body = {
    contents: [{ role: 'user', parts: [{ text: prompt }, ...shown] }],
    generationConfig: {
      responseModalities: ['IMAGE'],
      ...(Object.keys(imageConfig).length && { imageConfig }),
    },
  }
  const path = `/models/${encodeURIComponent(model)}:generateContent`
  const response = await ask(connection, path, { body, limitMs: IMAGE_LIMIT_MS })
  const tooLong = () => new MediaFailure(`response exceeds ${MAX_IMAGE_ANSWER_BYTES} byte limit`)
  const text = await readBoundedText(response, MAX_IMAGE_ANSWER_BYTES, tooLong)
  // The text is read before the status is looked at, because a failed answer carries its reason
  // there.
  if (!response.ok) throw humanizeGeminiHttpError(response.status, text, model)
  return extractImage(recordOf(parseJson(text)), model)
}

const recordsOf = (value: unknown): readonly JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : [])

/** The first picture. Refusals come with success, too. */
function extractImage({ promptFeedback, candidates }: JsonRecord, model: string): Buffer {
  const { blockReason, blockReasonMessage } = recordOf(promptFeedback)
  if (typeof blockReason === 'string') {
    const told = [blockReason, textOf(blockReasonMessage)].filter(Boolean).join(': ')
    throw new MediaFailure(`Gemini 拒绝了本次生成(安全策略:${told}),请调整提示词后重试`, { told })
  }
  // A missing or empty list gives an empty candidate, which then runs through to the failure below
  // without a check of its own.
  const [candidate = {}] = recordsOf(candidates)
  const parts = recordsOf(recordOf(candidate.content).parts)
  // Parts that hold only text have no data and are passed over, as is an empty string.
  const data = parts.map(({ inlineData }) => recordOf(inlineData).data).find((one) => typeof one === 'string' && one)
  if (data) return Buffer.from(String(data), 'base64')
  const { finishReason, finishMessage } = candidate
  const reason = textOf(finishReason)
  const named = reason ? `, finishReason ${reason}` : ''
  // The model itself may say why, in place of the picture.
  const said = textOf(finishMessage) ?? textOf(parts.map(({ text }) => text).find(textOf))
  // NO_IMAGE without further words gives 'NO_IMAGE'. With neither a reason nor words, the message
  // itself is told.
  const told = [reason, said && shortWords(said)].filter(Boolean).join(': ')
  const message = `Gemini 图像通道未返回图片(model ${JSON.stringify(model)}${named})`
  throw new MediaFailure(said ? `${message}: ${shortWords(said)}` : message, { told: told || message })
}

function humanizeGeminiHttpError(status: number, body: string, model: string): MediaFailure {
  const told = toldReason(parseJson(body)) ?? shortWords(body.slice(0, 200))
  // A bad key comes back as 400, so the words have to tell it from other bad requests.
  if (status === 400 && /api key not valid/i.test(told)) {
    const message = 'Gemini API key 无效,请到「设置 → 模型供应商 → Google Gemini」检查后重新保存'
    return new MediaFailure(message, { told, code: 'LOGIN_REFUSED' })
  }
  if (status === 429) return new MediaFailure('Gemini 图像配额已用尽或请求过于频繁,请稍后重试', { told })
  const message = `Gemini image request failed (HTTP ${status}, model ${JSON.stringify(model)}): ${told || 'unknown error'}`
  return new MediaFailure(message, { told: told || `HTTP ${status}`, code: codeOf(status) })
}
