const TONES = ['blue', 'purple', 'green', 'orange', 'grey'] as const

/** "OpenRouter" is OR and "Mistral" is Mi: many names share their first letter. Other scripts need one sign only. */
export function initialsOf(name: string): string {
  const [first = '', ...others] =
    name
      .trim()
      .split(/\s/)[0]
      ?.match(/[\p{L}\p{N}]/gu) ?? []
  const isLatin = /[a-z\d]/i.test(first)
  const second = others.find((sign) => /[A-Z]/.test(sign)) ?? others[0] ?? ''
  return first.toUpperCase() + (isLatin ? second : '')
}

/** The same for a service and for a second account of it. */
export function toneOf(name: string): (typeof TONES)[number] {
  const [word = ''] = name.toLowerCase().split(/\s/)
  const sum = [...word].reduce((total, sign) => (total * 33 + (sign.codePointAt(0) ?? 0)) % 9973, 10)
  return TONES[sum % TONES.length] ?? 'grey'
}
