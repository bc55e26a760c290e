/*
 * Checks which instants a cron expression yields in a zone, above all around clock changes, then
 * which expressions are refused or never due, how long a far search takes, and how midnight is
 * read.
 */
import { expect, test } from 'vitest'
import { nextCronTime, parseCron, wallClock } from './cron'

const berlin = 'Europe/Berlin'

test.each([
  // Both fields of the day: either is enough.
  ['0 9 1 * 1', '2026-06-01T07:00:00Z', 'UTC', ['2026-06-01T09:00Z', '2026-06-08T09:00Z', '2026-06-15T09:00Z']],
  ['0 9 1 * *', '2026-06-02T00:00:00Z', 'UTC', ['2026-07-01T09:00Z', '2026-08-01T09:00Z']],
  ['0 8 * * 1-5', '2026-06-05T06:00:00Z', berlin, ['2026-06-08T06:00Z', '2026-06-09T06:00Z']],
  ['0 8 * * mon-fri', '2026-06-05T06:00:00Z', berlin, ['2026-06-08T06:00Z']],
  ['0 0 * * 7', '2026-06-05T06:00:00Z', 'UTC', ['2026-06-07T00:00Z', '2026-06-14T00:00Z']],
  ['*/20 * * * *', '2026-06-05T06:19:59Z', 'UTC', ['2026-06-05T06:20Z', '2026-06-05T06:40Z', '2026-06-05T07:00Z']],
  ['5/25 3 * * *', '2026-06-05T00:00:00Z', 'UTC', ['2026-06-05T03:05Z', '2026-06-05T03:30Z', '2026-06-05T03:55Z']],
  ['0 12 29 2 *', '2026-01-01T00:00:00Z', 'UTC', ['2028-02-29T12:00Z', '2032-02-29T12:00Z']],
  // The clock jumps from 2 to 3: the run is late, and there is one.
  ['30 2 * * *', '2026-03-28T12:00:00Z', berlin, ['2026-03-29T01:00Z', '2026-03-30T00:30Z']],
  ['0,30 2 * * *', '2026-03-28T12:00:00Z', berlin, ['2026-03-29T01:00Z', '2026-03-30T00:00Z']],
  // From 2 to 3 comes twice: a daily run comes once, one of every hour goes on.
  ['30 2 * * *', '2026-10-24T12:00:00Z', berlin, ['2026-10-25T00:30Z', '2026-10-26T01:30Z']],
  ['0 * * * *', '2026-10-24T23:30:00Z', berlin, ['2026-10-25T00:00Z', '2026-10-25T01:00Z', '2026-10-25T02:00Z']],
  // Half an hour, and a midnight that does not exist.
  ['15 2 * * *', '2026-10-03T00:00:00Z', 'Australia/Lord_Howe', ['2026-10-03T15:30Z', '2026-10-04T15:15Z']],
  ['0 0 * * *', '2026-09-05T12:00:00Z', 'America/Santiago', ['2026-09-06T04:00Z', '2026-09-07T03:00Z']],
  ['*/30 * 7 9 *', '2026-09-05T12:00:00Z', 'America/Santiago', ['2026-09-07T03:00Z', '2026-09-07T03:30Z']],
])('%s after %s in %s', (expression, start, zone, expected) => {
  let time = Date.parse(start)
  for (const next of expected) {
    // Each result is the start of the next search, so a time that was returned again would fail
    // here. Null becomes 1970, which matches no row.
    time = nextCronTime(parseCron(expression), time, zone) ?? 0
    // The rows leave out seconds; adding zeros also demands that each result is a whole minute.
    expect(new Date(time).toISOString()).toBe(next.replace('Z', ':00.000Z'))
  }
})

test('what never comes is said to be so, and what is wrong is named', () => {
  // 30 and 31 February are settled from the month's length, before a single day is walked through.
  expect(nextCronTime(parseCron('0 0 31 2 *'), Date.now(), berlin)).toBeNull()
  expect(parseCron('  0 9 * * *  ').expr).toBe('0 9 * * *')
  // The message repeats the text as it was given, so its leading blank makes two after the colon.
  expect(() => parseCron(' 0 9 * *')).toThrow('Invalid cron expression (need 5 fields):  0 9 * *')
  // In order: a minute above 59, a day 0, a step of 0, a range that runs backwards, an unknown
  // word, an empty list entry and a month above 12.
  for (const wrong of [
    '60 * * * *',
    '* * 0 * *',
    '*/0 * * * *',
    '5-1 * * * *',
    'x * * * *',
    '1,, * * * *',
    '* * * 13 *',
  ]) {
    expect(() => parseCron(wrong), wrong).toThrow('Invalid cron')
  }
})

test('a date that is far away, or never comes, is settled at once: a project can name hundreds', () => {
  const start = performance.now()
  const after = Date.parse('2026-06-01T00:00:00Z')
  for (let count = 0; count < 200; count++) {
    expect(nextCronTime(parseCron('* * 30 2 *'), after, berlin)).toBeNull()
    // Midnight in Berlin is 23:00 UTC of the day before in winter.
    expect(nextCronTime(parseCron('* * 29 2 *'), after, berlin)).toBe(Date.parse('2028-02-28T23:00:00Z'))
  }
  // The 400 searches share three seconds. Those for 29 February pass over more than 600 days each,
  // which is quick only while the zone's clock is left alone on days that aren't due.
  expect(performance.now() - start).toBeLessThan(3000)
})

test('the clock of a zone at midnight', () => {
  // Berlin is two hours ahead in June, so this is already Saturday the 6th, and the hour must be
  // 0, not 24.
  expect(wallClock(Date.parse('2026-06-05T22:00:09Z'), berlin)).toEqual({
    y: 2026,
    mo: 6,
    d: 6,
    h: 0,
    mi: 0,
    s: 9,
    dow: 6,
  })
})
