export { MemoryNoteSettings } from './MemoryNoteSettings'
