export { BillingSection } from './BillingSection'
