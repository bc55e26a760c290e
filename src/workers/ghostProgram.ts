import { prepareProgram } from '../main/ghosts/programs/inside'
import { PROGRAM_ROLE } from '../main/ghosts/programs/messages'

const role = process.env[PROGRAM_ROLE]
delete process.env[PROGRAM_ROLE]
// Threads and processes that the program starts itself load this, too, and are none of the app's.
if (role) prepareProgram(role === 'child')
