export { LearnCard } from './LearnCard'
