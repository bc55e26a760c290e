export { PluginSettings } from './PluginSettings'
export { PluginsScreen } from './PluginsScreen'
