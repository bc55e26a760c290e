const SEPARATOR = '[\\s,，。:：、!！?？~〜]'

/** What a message in a group says to the bot, without its name. Undefined where the bot isn't meant. */
export function textForBot(text: string, names: readonly string[], isAnswerToBot: boolean): string | undefined {
  for (const name of names) {
    const said = matchNameSummon(text, name)
    if (said !== undefined) return said
  }
  return isAnswerToBot ? text : undefined
}

/** "@name" anywhere, or the name at the beginning. Letters count alike in both cases. */
export function matchNameSummon(text: string, name: string): string | undefined {
  const literal = name.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  if (name.trim().length < 2) return undefined
  const tidy = (rest: string) => rest.replace(/[ \t]{2,}/g, ' ').trim()
  const mentioned = text.replace(new RegExp(`@${literal}(?!\\w)`, 'gi'), ' ')
  if (mentioned !== text) return tidy(mentioned)
  const trimmed = text.trimStart()
  const [whole] = new RegExp(`^${literal}(?=$|${SEPARATOR})`, 'i').exec(trimmed) ?? []
  return whole === undefined ? undefined : tidy(trimmed.slice(whole.length).replace(new RegExp(`^${SEPARATOR}+`), ''))
}
