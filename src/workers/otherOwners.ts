/*
 * One request, one answer: with `attachments` set it looks for attachments of other owners,
 * otherwise it reads their sessions.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import {
  findAttachmentsOfOthers,
  type OthersRequest,
  readSessionsOfOthers,
} from '../main/localDb/otherOwners/readOthers'

const request = workerData as OthersRequest
void answerOnce<unknown>(() => (request.attachments ? findAttachmentsOfOthers(request) : readSessionsOfOthers(request)))
