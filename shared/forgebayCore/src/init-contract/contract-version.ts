/** Version of the local prep state, of its snapshots, of the upload manifest and of the setup review state. */
export const DESKTOP_INIT_CONTRACT_VERSION = 2;
