export { MemoryNoteDialog } from './MemoryNoteDialog'
