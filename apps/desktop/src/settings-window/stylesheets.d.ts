// Lets scripts import stylesheets. The build puts them beside the compiled scripts.
declare module "*.css";
