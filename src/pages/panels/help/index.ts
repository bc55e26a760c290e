export { HelpAssistantPanel } from './HelpAssistantPanel'
