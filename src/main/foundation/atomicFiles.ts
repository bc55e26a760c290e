export * from '@marnu/host-files/atomicFiles'
export * from '@marnu/host-files/boundedReads'
