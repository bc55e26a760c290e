/*
 * Does one piece of adoption work from the worker data, with the owner's belongings created for
 * the user data folder it names.
 */
import { workerData } from 'node:worker_threads'
import { createOwnerBelongings } from '../main/accounts/ownerBelongings'
import { answerOnce } from '../main/foundation/threads'
import { type AdoptionWork, doAdoptionWork } from '../main/localDb/adoption/threadWork'

const work = workerData as AdoptionWork
void answerOnce(() => doAdoptionWork(work, createOwnerBelongings(work.userDataDir)))
