/*
 * Follows the remote desktop state of this computer's host, starting from "not available, nobody
 * watching" until the host's first answer or push arrives.
 */
import type { DesktopHostState } from '@marnu/maker-shared/remoteDesktop/hostState'
import { hostBridge } from '../host'
import { usePushedSettings } from './usePushedSettings'

const { getState, onStateChanged } = hostBridge.remoteDesktop
const initial: DesktopHostState = { isAvailable: false, isEnabled: false, viewer: null }

/** Who sees this computer's screen, and who might. */
export const useScreenViewer = () => usePushedSettings({ get: getState, onChange: onStateChanged, initial })
