export { SubscriptionNote } from './SubscriptionNote'
