/** Version of the local prep state, its snapshots and lock, the setup review, and a bundle's manifests and keys. */
export const DESKTOP_INIT_CONTRACT_VERSION = 2;
