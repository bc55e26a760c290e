import { parseJson, recordOf, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { readBoundedBytes } from '../../../foundation/boundedText'
import { MediaInvocationError } from '../failures'

/** The bytes of an answer, as far as it keeps to the limit. */
export const readBoundedResponse = (response: Response, limit: number): Promise<Buffer> =>
  readBoundedBytes(
    response,
    limit,
    () => new MediaInvocationError('RESPONSE_TOO_LARGE', `上游响应超过 ${limit} 字节限制`),
  )

const REFUSED = '上游拒绝请求'

const REDACTIONS: readonly (readonly [pattern: RegExp, marker: string])[] = [
  // Short text: only 2000 characters are read.
  [/data:[^,\s]{1,128};base64,[a-z\d+/=\s]+/gi, '[已脱敏 data URL]'],
  [/https?:\/\/[^\s"'<>]+/gi, '[已脱敏 URL]'],
  // Short text: the same.
  [/\bBearer\s+[\w.~+/-]{16,}/gi, 'Bearer [已脱敏]'],
  [/(?<![\w+/-])[\w+/-]{80,}={0,2}(?![\w+/=-])/g, '[已脱敏长值]'],
]

/** What a service says about its refusal, fit for users and agents. */
export function providerErrorMessage(body: Uint8Array): string {
  // A character has four bytes at most.
  const text = Buffer.from(body.subarray(0, 8000)).toString('utf8').slice(0, 2000)
  const { error, message, msg } = recordOf(parseJson(text))
  const said = [recordOf(error).message, message, msg].find((one) => one !== undefined && one !== null)
  const told = textOf(said)
  if (!told) return REFUSED
  const plain = REDACTIONS.reduce((left, [pattern, marker]) => left.replace(pattern, marker), told)
  return redactSensitiveText(plain).slice(0, 500)
}
