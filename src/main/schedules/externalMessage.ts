/*
 * Builds the message about a finished run from up to four parts: a headline, the error or the
 * result, and a line of facts. Parts that come out empty are dropped before they are joined by
 * blank lines. A run that did not succeed shows its error and never its result, even if it has
 * one.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { ScheduleRecord, ScheduleRunRecord } from '@marnu/maker-shared/schedules'

const MAX_ERROR_CHARS = 200
const MAX_RESULT_CHARS = 6000
/** They lead to this computer alone. */
const OWN_LINKS = /!?\[[^[\]\n]*\]\((?:tovra|marnu)-[^()\s]*\)/g

type Run = Pick<ScheduleRunRecord, 'status' | 'firedAt' | 'finishedAt' | 'errorMsg' | 'resultText'>

/** What a chat reads of a run, as Markdown: how it went, what came of it, when and where. */
export function renderExternalMessage(schedule: ScheduleRecord, run: Run): string {
  const { name, timezone, agentKind, model, executionMode, workingDir } = schedule
  const { status, firedAt, finishedAt, errorMsg, resultText } = run
  const isWell = status === 'success'
  const error = !isWell && errorMsg ? `⚠️ ${redactSensitiveText(errorMsg).slice(0, MAX_ERROR_CHARS)}` : ''
  // The links go before the text is cut, so they use up none of its 6000 characters.
  const said = isWell && resultText ? resultText.replace(OWN_LINKS, '').trim() : ''
  const result = redactSensitiveText(said.slice(0, MAX_RESULT_CHARS))
  // The Swedish locale writes dates as 2026-06-01 08:00, here in the time zone of the schedule.
  const about = [
    `⏰ ${new Date(firedAt).toLocaleString('sv-SE', { timeZone: timezone, dateStyle: 'short', timeStyle: 'short' })}`,
    finishedAt !== null && finishedAt > firedAt && `⏱️ ${duration(finishedAt - firedAt)}`,
    executionMode === 'agent' && `🤖 ${[agentKind, model].filter(Boolean).join(' · ')}`,
    workingDir && `📂 ${baseName(workingDir)}`,
  ]
  const parts = [`${isWell ? '✅' : '❌'} **${name}**`, error, result, about.filter(Boolean).join('  ·  ')]
  return parts.filter(Boolean).join('\n\n')
}

function duration(ms: number): string {
  // Even a run of 400 ms is shown as 1 s.
  const seconds = Math.max(1, Math.round(ms / 1000))
  if (seconds < 60) return `${seconds} s`
  const minutes = Math.floor(seconds / 60)
  // From an hour on the seconds are left out: 3725 s become `1 h 2 min`.
  return minutes < 60 ? `${minutes} min ${seconds % 60} s` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`
}
