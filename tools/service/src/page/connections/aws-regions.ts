/** Where AWS signs people in, as far as this service plays it. */
export const AWS_REGIONS = ["us-east-1", "us-west-2", "eu-central-1", "eu-west-1", "ap-southeast-2", "cn-north-1"];
