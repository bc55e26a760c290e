const RULE = /\bprefix_rule\s*\(/g
const HOLDS_BACK = /\bdecision\s*=\s*["'](?:forbidden|prompt)["']/

/** The rules that forbid a command or have the user asked, without those that allow one. */
export function withoutAllowing(rules: string): string {
  return [...rules.matchAll(RULE)]
    .map(({ index }) => rules.slice(index, endOfCall(rules, index)))
    .filter((rule) => HOLDS_BACK.test(rule))
    .map((rule) => `${rule}\n`)
    .join('')
}

/** Behind the parenthesis that closes the first one. Those in texts and remarks don't count. */
function endOfCall(text: string, from: number): number {
  let depth = 0
  for (let at = text.indexOf('(', from); at < text.length; at++) {
    const character = text[at]
    if (character === '#') at = (text.indexOf('\n', at) + text.length + 1) % (text.length + 1)
    else if (character === '"' || character === "'") at = endOfText(text, at)
    else if (character === '(') depth += 1
    else if (character === ')' && --depth === 0) return at + 1
  }
  return text.length
}

function endOfText(text: string, from: number): number {
  let at = from + 1
  while (at < text.length && text[at] !== text[from]) at += text[at] === '\\' ? 2 : 1
  return at
}
