export { groupOf, groupUserId, laneOf, providerOf } from './lanes'
export { searchGroupHistory } from './search'
export { createGroupWindow, type GroupWindow, type Lane } from './window'
