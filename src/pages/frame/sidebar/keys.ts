import { hostBridge } from '../../host'

const isMac = hostBridge.platform === 'darwin'

/** Takes the line with the cursor away. Small keyboards of Macs have no other key to delete with. */
export const deleteKey = isMac ? 'Backspace' : 'Delete'
export const deleteKeyLabel = isMac ? '⌫' : 'Del'
