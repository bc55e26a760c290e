/*
 * Checks that keepPicture returns an equal picture, data address included, when plain text is
 * labelled as image/png.
 */
import os from 'node:os'
import { expect, test } from 'vitest'
import { createMediaFiles } from '../../media/mediaStore'
import { keepPicture } from './storedPictures'

test('a picture whose bytes are something else stays in its message', async () => {
  const picture = { url: `data:image/png;base64,${Buffer.from('no picture').toString('base64')}` }
  expect(await keepPicture(picture, createMediaFiles(os.tmpdir()).keep)).toEqual(picture)
})
