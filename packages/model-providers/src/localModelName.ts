const ACRONYM = /^(?:gpt|oss|glm|vl|qwq|[ri]\d|\d+(?:\.\d+)?[bm]|i?q\d.*|b?f\d+|fp\d+)$/i

/** What a model file is called for people: "qwen2.5-coder:7b" is "Qwen2.5 Coder 7B". Local servers tell only the file. */
export function localModelName(modelId: string): string {
  const file = modelId.slice(modelId.lastIndexOf('/') + 1).replace(/:latest$|[-.]gguf$/i, '')
  const words = file.split(/[-:\s]+/).filter(Boolean)
  const named = words.map((word) =>
    ACRONYM.test(word) ? word.toUpperCase() : word.charAt(0).toUpperCase() + word.slice(1),
  )
  return named.join(' ') || modelId
}
