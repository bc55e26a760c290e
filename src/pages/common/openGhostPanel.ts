import { createHook } from '@marnu/maker-shared/hook'
import { hostBridge } from '../host'

/** Shows a plug-in's panel where it belongs. Beside no conversation that is a window of its own. */
export const ghostPanelOpening = createHook(async (key: string): Promise<void> => hostBridge.ghostPages.openWindow(key))
