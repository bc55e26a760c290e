/*
 * Runs androidNoticeFor over a table of statuses, each with a name and the notice expected, where
 * undefined stands for none.
 */
import type { AndroidStatus } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { androidNoticeFor } from './phoneNotice'

/**
 * Numbers the states in order: 'device unauthorized' gives phone-0 and phone-1. Empty pieces yield
 * no device. The overrides are spread last, so they win over the defaults.
 */
const status = (states: string, more: Partial<AndroidStatus> = {}): AndroidStatus => ({
  ...{ adb_available: true, adb_path: 'adb', adb_path_source: 'path', version: '36', default_device_serial: null },
  ...{ configured_default_device_serial: null, issue: null },
  devices: states.split(' ').flatMap((state, index) => (state ? [{ device_serial: `phone-${index}`, state }] : [])),
  ...more,
})

// The blanks around ' phone-1 ' matter: that row passes only if the serial is trimmed before the
// lookup.
test.each([
  ['no adb', status('', { adb_available: false, issue: 'ANDROID_DRIVER_ERROR' }), undefined],
  ['a locked one beside one that is ready', status('device unauthorized'), undefined],
  [
    'a chosen one that is locked',
    status('device unauthorized', { configured_default_device_serial: ' phone-1 ' }),
    'unauthorized',
  ],
  [
    'a chosen one that is away',
    status('device', { configured_default_device_serial: 'x', issue: 'NO_DEVICE' }),
    undefined,
  ],
  ['two that need something', status('offline unauthorized'), 'unauthorized'],
  ['one that has gone since', status('', { issue: 'DEVICE_OFFLINE' }), 'offline'],
  ['none', status('', { issue: 'NO_DEVICE' }), 'connect'],
  ['none, for another reason', status('', { issue: 'ANDROID_DRIVER_ERROR' }), undefined],
])('%s', (_, given, notice) => {
  expect(androidNoticeFor(given)).toBe(notice)
})
