/*
 * Feeds the parser one fragment on three addresses: only the expected origin and path may give a
 * result, whatever the query.
 */
import { expect, test } from 'vitest'
import { parseCaptchaCallback } from './captcha'

const page = 'https://cloud.example/captcha'
/**
 * Exactly the longest token that passes; one more character gives null.
 */
const long = 'a'.repeat(16_384)

// "%E0" alone is incomplete UTF-8, so decoding throws and the result is null.
test.each([
  ['#marnu-captcha:ok.a%2Fb', { status: 'ok', token: 'a/b' }],
  [`#marnu-captcha:ok.${long}`, { status: 'ok', token: long }],
  [`#marnu-captcha:ok.${long}a`, null],
  ['#marnu-captcha:ok.', null],
  ['#marnu-captcha:ok.%E0', null],
  ['#marnu-captcha:err.timed-out', { status: 'err', code: 'timed-out' }],
  [`#marnu-captcha:err.${'x'.repeat(65)}`, { status: 'err', code: 'unknown' }],
  ['#marnu-captcha:err.', { status: 'err', code: 'unknown' }],
  ['#other:ok.a', null],
])('a captcha that ends with %s', (fragment, result) => {
  expect(parseCaptchaCallback(`${page}?action=email${fragment}`, page)).toEqual(result)
  expect(parseCaptchaCallback(`https://cloud.example/other${fragment}`, page)).toBeNull()
  expect(parseCaptchaCallback(`https://evil.example/captcha${fragment}`, page)).toBeNull()
})
