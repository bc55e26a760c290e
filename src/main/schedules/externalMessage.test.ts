/*
 * Renders one successful and one failed run of the same schedule and compares the text that a chat
 * would get. The schedule is cast, as it holds only the fields that the renderer reads.
 */
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { expect, test } from 'vitest'
import { renderExternalMessage } from './externalMessage'

const schedule = {
  ...{ name: 'Logs', timezone: 'Europe/Berlin', agentKind: 'codex', model: 'gpt-5', executionMode: 'agent' },
  workingDir: '/home/ann/shop',
} as ScheduleRecord
/**
 * In June Berlin is two hours ahead of UTC, so 06:00 is shown as 08:00.
 */
const firedAt = Date.parse('2026-06-01T06:00:00Z')

test('a chat reads what came of a run, without links that lead nowhere there', () => {
  const resultText = 'No errors.\n\n![chart](marnu-media://blobs/ab.png)\n[log](tovra-file://file?path=%2Flog)'
  const run = { status: 'success', firedAt, finishedAt: firedAt + 125_000, errorMsg: null, resultText } as const
  expect(renderExternalMessage(schedule, run)).toBe(
    '✅ **Logs**\n\nNo errors.\n\n⏰ 2026-06-01 08:00  ·  ⏱️ 2 min 5 s  ·  🤖 codex · gpt-5  ·  📂 shop',
  )
})

test('of a run that failed it reads why, without keys', () => {
  const errorMsg = `api_key=sk-abcdefghijklmnopqrstuvwxyz ${'x'.repeat(900)}`
  const told = renderExternalMessage(schedule, {
    ...{ status: 'failed', firedAt, finishedAt: null, errorMsg, resultText: 'half' },
  })
  // Exactly 200 characters of the error are left, then the line with the time follows.
  expect(told).toMatch(/^❌ \*\*Logs\*\*\n\n⚠️ .{200}\n\n⏰/)
  expect(told).not.toContain('sk-abc')
  expect(told).not.toContain('half')
})
