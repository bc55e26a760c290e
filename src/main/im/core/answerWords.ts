import type { InteractionDecision, UserQuestionRequest } from '@marnu/maker-shared/interactions'

const YES = words('yes y ok okay allow approve 1 是 好 好的 可以 允许 同意 批准 はい 許可 承認 네 예 허용 승인')
const NO = words('no n deny reject stop 0 否 不 不行 不可以 拒绝 いいえ 拒否 却下 아니요 거부')
const ALWAYS = words('always 总是 一直 总是允许 常に 항상 2')

/** What a short answer in words says to a yes-or-no question; undefined for anything else. */
export function readYesOrNo(text: string): 'yes' | 'always' | 'no' | undefined {
  const word = plain(text)
  if (YES.has(word)) return 'yes'
  if (ALWAYS.has(word)) return 'always'
  return NO.has(word) ? 'no' : undefined
}

/** The answer to one question: its options by number or name, several of them between commas, or what the user writes. */
export function readAnswer(
  { options = [], multiSelect }: UserQuestionRequest['questions'][number],
  text: string,
): string {
  const given = text.trim()
  const find = (part: string) =>
    options[/^\d{1,2}$/.test(part) ? Number(part) - 1 : -1] ?? options.find(({ label }) => plain(label) === plain(part))
  const parts = multiSelect ? given.split(/[,，、\s]+/).filter(Boolean) : [given]
  const chosen = parts.map(find)
  const labels = chosen.flatMap((option) => (option ? [option.label] : []))
  return labels.length === parts.length && labels.length ? labels.join(', ') : given
}

export const answerAll = (
  { questions }: UserQuestionRequest,
  answers: readonly string[],
): Extract<InteractionDecision, { kind: 'ask_user_question' }> => ({
  kind: 'ask_user_question',
  answers: Object.fromEntries(questions.map(({ question }, place) => [question, answers[place] ?? ''])),
})

function words(list: string): ReadonlySet<string> {
  return new Set(list.split(' '))
}

function plain(text: string): string {
  return text
    .slice(0, 200)
    .trim()
    .toLowerCase()
    .replace(/[.!。！]{1,3}$/, '')
}
