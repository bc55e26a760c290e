export { ReviewButton } from './ReviewButton'
export { ReviewFollowUp } from './ReviewFollowUp'
export { ReviewRunCard } from './ReviewRunCard'
