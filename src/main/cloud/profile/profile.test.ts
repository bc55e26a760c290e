import { expect, test } from 'vitest'
import { AVATAR_SOURCE_MAX_BYTES, chooseAvatarFile } from './avatarFile'
import { readAvatarDimensions } from './avatarUpload'
import { isAllowedBillingMailto } from './billingMail'

test('a link from the billing pages writes to the support, with a subject and a text, and does nothing else', () => {
  // The capital letter is deliberate input: the links write the address in lower case and must
  // still match.
  const support = 'Billing@example.com'
  // In the second link %62 is the letter b, so the address is compared after decoding. A line
  // feed, %0A, may stand in the body but not in the subject. The broken percent sequence makes
  // decoding throw, which has to count as a refusal.
  for (const [link, isAllowed] of [
    ['mailto:billing@example.com', true],
    ['mailto:%62illing@example.com?subject=My%20bill&body=one%0Atwo', true],
    ['mailto:billing@example.com?cc=eve@example.com', false],
    ['mailto:billing@example.com?subject=a&subject=b', false],
    ['mailto:billing@example.com?subject=a%0ABcc:eve@example.com', false],
    ['mailto:billing@example.com,eve@example.com', false],
    ['mailto:billing@example.com#x', false],
    ['mailto://billing@example.com', false],
    ['mailto:%E0%A4%A', false],
    ['https://billing@example.com', false],
    ['billing@example.com', false],
    [null, false],
  ] as const) {
    expect(isAllowedBillingMailto(link, support), String(link)).toBe(isAllowed)
  }
  expect(isAllowedBillingMailto('mailto:', null)).toBe(false)
})

test('a chosen picture is shown as it is, and one that is no picture or too large is refused', async () => {
  // A negative length stands for a file that cannot be read; any other is the number of zero bytes
  // it holds.
  const choose = (file: string | null, length = 1) =>
    chooseAvatarFile({
      requireUser: () => {},
      askForFile: async () => file,
      toStandardRange: async (picture) => picture,
      readFile: async () => (length < 0 ? Promise.reject(new Error('gone')) : new Uint8Array(length)),
    })
  expect(await choose(null)).toEqual({ canceled: true })
  // The ending is matched without regard to case, and one zero byte is AA== in base64.
  expect(await choose('/a/Me.PNG')).toEqual({ canceled: false, previewDataUrl: 'data:image/png;base64,AA==' })
  // Exactly the limit is still allowed; the table below goes one byte beyond it.
  expect(await choose('/a/b.jpg', AVATAR_SOURCE_MAX_BYTES)).toMatchObject({ canceled: false })
  for (const [file, length, text] of [
    ['/a/b.svg', 1, 'unsupported avatar file type: /a/b.svg'],
    ['/a/b.png', -1, 'avatar file is not readable'],
    ['/a/b.png', 0, 'avatar file size out of range: 0'],
    ['/a/b.png', AVATAR_SOURCE_MAX_BYTES + 1, `out of range: ${AVATAR_SOURCE_MAX_BYTES + 1}`],
  ] as const) {
    await expect(choose(file, length)).rejects.toThrow(text)
  }
})

test('the size of a picture is read from its header, whatever stands before that', () => {
  // The smallest header that is enough: width and height take four bytes each, at 16 and 20, and
  // end at byte 24. With 23 bytes the height is cut off.
  const png = Buffer.alloc(24)
  png.write('89504e470d0a1a0a0000000d49484452', 'hex')
  png.writeUInt32BE(300, 16)
  png.writeUInt32BE(200, 20)
  expect(readAvatarDimensions(png, 'image/png')).toEqual({ width: 300, height: 200 })
  expect(readAvatarDimensions(png.subarray(0, 23), 'image/png')).toBeNull()
  expect(readAvatarDimensions(png, 'image/jpeg')).toBeNull()
  // A comment segment put before the frame, which the reader has to skip.
  const comment = 'fffe00040102'
  const jpeg = (rest: string) => Buffer.from(`ffd8${comment}${rest}`, 'hex')
  // The height comes first in the frame: 0064 is 100 and 00c8 is 200. The same numbers behind ffda
  // are no frame and give null.
  expect(readAvatarDimensions(jpeg('ffc0000b08006400c8'), 'image/jpeg')).toEqual({ width: 200, height: 100 })
  expect(readAvatarDimensions(jpeg('ffda000b08006400c8'), 'image/jpeg')).toBeNull()
})
