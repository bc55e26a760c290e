import { describe, expect, it } from 'vitest'
import { extractNonSecretErrorSignals, matchHeaderField, redactSensitiveText } from './redactSensitiveText'

const key = 'sk-ant-api03-AbCdEf123456'

describe('redactSensitiveText', () => {
  it.each([
    ['a quoted password with blanks', 'password="correct horse battery" user=ann', 'password=[REDACTED] user=ann'],
    ['a name that closes a longer word', 'DB_PASSWORD=hunter2 LANG=en', 'DB_PASSWORD=[REDACTED] LANG=en'],
    ['JSON', '{"apiKey":"abc","status":429}', '{"apiKey":[REDACTED],"status":429}'],
    [
      'JSON inside a JSON text',
      String.raw`{\"clientSecret\":\"abc\",\"a\":1}`,
      String.raw`{\"clientSecret\":[REDACTED],\"a\":1}`,
    ],
    ['a value with an escaped quote', String.raw`{"token":"a\"b c","n":1}`, '{"token":[REDACTED],"n":1}'],
    ['a key after a note', `API key (from the environment): ${key}`, 'API key (from the environment): [REDACTED_KEY]'],
    ['an upper-case key after its name', 'key=SK-ABCDEFGH12', 'key=[REDACTED_KEY]'],
    ['an upper-case word elsewhere', 'part SK-ABCDEFGH12 is missing', 'part SK-ABCDEFGH12 is missing'],
    ['a loose key', `invalid ${key}.`, 'invalid [REDACTED_KEY].'],
    ['a loose token of a code host', `refused ghp_${'a1'.repeat(15)} for ann`, 'refused [REDACTED] for ann'],
    ['a loose token of another one', `refused glpat-${'a1'.repeat(10)} for ann`, 'refused [REDACTED] for ann'],
    ['a signed token', `refused eyJ${'a1'.repeat(9)}.eyJ${'b2'.repeat(9)}.c_3 for ann`, 'refused [REDACTED] for ann'],
    ['a loose key of a cloud', `refused AKIA${'A1'.repeat(8)} for ann`, 'refused [REDACTED] for ann'],
    [
      'a bearer token in a header and outside',
      'Authorization: Bearer a.b-c\nsent Bearer x/y+z=',
      'Authorization: [REDACTED]\nsent Bearer [REDACTED]',
    ],
    [
      'a header in an object',
      `{ 'set-cookie': [ 'id=1; Path=/' ], status: 200 }`,
      `{ 'set-cookie': [REDACTED], status: 200 }`,
    ],
    ['a header in JSON', '{"Cookie":"a=b; c=d","status":401}', '{"Cookie":[REDACTED],"status":401}'],
    [
      'a header in a JSON text',
      String.raw`"{\"cookie\":\"a=b; c=d\",\"n\":1}"`,
      String.raw`"{\"cookie\":[REDACTED],\"n\":1}"`,
    ],
    [
      'a header on a command line',
      `curl -H "Authorization: Basic dTpw" https://x.org`,
      'curl -H "Authorization: [REDACTED]" https://x.org',
    ],
    ['an address', 'GET https://x.org/?a=1&access_token=abc&b=2#top', 'GET https://x.org/?a=1&access_token=[REDACTED]'],
    ['a gateway key', 'using PELIM:abc123, retrying', 'using pelim:[REDACTED], retrying'],
    ['plain text', 'inputTokens: 12, no such file "/a/b"', 'inputTokens: 12, no such file "/a/b"'],
  ])('%s', (_name, text, expected) => {
    expect(redactSensitiveText(text)).toBe(expected)
    expect(redactSensitiveText(expected)).toBe(expected)
  })

  it('stays fast on long texts that nearly match', () => {
    const pieces = [
      'key(',
      'key "',
      'key=<',
      'authorization: "',
      "cookie='",
      'cookie (',
      'cookie: [\n',
      'status ',
      'quota ',
    ]
    const texts = pieces.map((piece) => piece.repeat(20_000))
    for (const name of ['key', 'key=', 'status', 'quota']) texts.push(name + ' '.repeat(100_000))
    // The processor's time: the clock would also count what other programs take.
    const started = process.cpuUsage()
    for (const text of texts) {
      redactSensitiveText(text)
      extractNonSecretErrorSignals(text)
    }
    expect(process.cpuUsage(started).user / 1000).toBeLessThan(5000)
  })
})

it('matchHeaderField wants a closed quote and a short note', () => {
  const names = ['x-key-id', 'x-key']
  expect(matchHeaderField('"X-Key" (new) : v', 0, names)).toBe(16)
  expect(matchHeaderField('"x-key: v', 0, names)).toBeNull()
  expect(matchHeaderField(`x-key (${'n'.repeat(257)}): v`, 0, names)).toBeNull()
})

it.each([
  ['{"status":429}', 429, false],
  ['request rejected (529)', 529, false],
  ['HTTP 401: no', 401, false],
  ['it took 429 ms', undefined, false],
  ['Error: TOO MANY REQUESTS', undefined, true],
  ['{"error":{"code":"insufficient_quota"}}', undefined, true],
  ['quota exceeded', undefined, true],
  ['the usage of limits', undefined, false],
])('error signals of %s', (text, errorStatus, usageLimit) => {
  const expected = errorStatus === undefined ? { usageLimit } : { errorStatus, usageLimit }
  expect(extractNonSecretErrorSignals(text)).toEqual(expected)
})
