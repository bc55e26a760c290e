export { ToolServerSettings } from './ToolServerSettings'
