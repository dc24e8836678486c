// The build puts an imported stylesheet beside the compiled script.
declare module "*.css";
