/*
 * Does the one piece of legacy database work that the worker data describes and answers once.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { doLegacyDatabaseWork, type LegacyDatabaseWork } from '../main/localDb/legacy/legacyDatabase'

void answerOnce(() => doLegacyDatabaseWork(workerData as LegacyDatabaseWork))
