export { isMainWindow } from './boot/isMainWindow'
/** What a screen puts into the header above it. */
export { HeaderContent } from './ContentHeader'
/** Looks for a text in a conversation. */
export { FindInConversation } from './findInPage'
/** What a view needs to know when others stand beside it. */
export { PaneMain, useOpenHere, usePaneInUse } from './panes/PaneUse'
/** For windows that show one thing alone. */
export { WindowRoot } from './WindowRoot'
