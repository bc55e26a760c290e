// What a model on this computer can be called before it is there: by Ollama's name, or by its place on Hugging Face.

const SEGMENT = /^[A-Za-z\d][\w.-]*$/
const HUGGING_FACE_HOSTS = ['huggingface.co', 'www.huggingface.co', 'hf.co']
/** Where the path of Hugging Face leads to no model. */
const OTHER_PLACES = ['datasets', 'spaces', 'organizations', 'login']
// Short text: a part of an address of at most MAX_ADDRESS letters.
const QUANTISATION = /[-_.]((?:q\d|ud-|iq\d)[\w.-]*)\.gguf$/i
const MAX_ADDRESS = 2000
export const HUGGING_FACE_PREFIX = 'hf.co/'

/** "name:tag", "user/name:tag" or "hf.co/owner/repository:quantisation". It becomes a path, so no part may lead elsewhere. */
export function isLocalModelReference(text: string): boolean {
  if (text.length > 256) return false
  const [path = '', tag, ...more] = text.split(':')
  const segments = path.split('/')
  const areSound = segments.every((segment) => SEGMENT.test(segment)) && !/(^|\/)\.\.?(\/|$)/.test(path)
  if (!areSound || more.length || (tag !== undefined && !SEGMENT.test(tag))) return false
  const isElsewhere = segments.length === 3 && segments[0]?.toLowerCase() === 'hf.co'
  return segments.length < 3 || isElsewhere
}

/** The model that was typed or pasted, also as the address of its page; undefined when it is none. */
export function parseLocalModelReference(typed: string): string | undefined {
  const text = typed.trim()
  if (isLocalModelReference(text)) return text
  const url = text.length <= MAX_ADDRESS && URL.canParse(text) ? new URL(text) : undefined
  if (!url || !/^https?:$/.test(url.protocol) || !HUGGING_FACE_HOSTS.includes(url.hostname.toLowerCase()))
    return undefined
  const segments = url.pathname.split('/').filter(Boolean)
  if (segments[0] === 'models' && segments.length > 2) segments.shift()
  const [owner = '', repository = ''] = segments
  if (OTHER_PLACES.includes(owner.toLowerCase())) return undefined
  const tag = quantisationIn(segments) ?? url.searchParams.get('quant') ?? url.searchParams.get('tag') ?? ''
  const reference = `${HUGGING_FACE_PREFIX}${owner}/${repository}${SEGMENT.test(tag) ? `:${tag}` : ''}`
  return isLocalModelReference(reference) ? reference : undefined
}

/** Named by the file that the page shows. */
function quantisationIn(segments: readonly string[]): string | undefined {
  const place = segments.findIndex((segment) => ['blob', 'tree', 'resolve'].includes(segment))
  return place < 0 ? undefined : QUANTISATION.exec(segments[place + 2] ?? '')?.[1]
}

/** Repositories of other formats say so in their names; neither runtime can read them. */
export const isKnownNotGguf = (reference: string): boolean =>
  reference.startsWith(HUGGING_FACE_PREFIX) && /[-_.](mlx|awq|gptq|exl2|onnx|safetensors)\b/i.test(reference)
