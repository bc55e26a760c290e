export { ReviewButton } from './ReviewButton'
export { ReviewRunCard } from './ReviewRunCard'
