/** What a screen puts into the header above it. */
export { HeaderContent } from './ContentHeader'
