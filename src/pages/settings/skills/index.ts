export { SkillSettings } from './SkillSettings'
